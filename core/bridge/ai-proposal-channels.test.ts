import { expect, test } from "vitest";

import { accountStandIn } from "../../test/services/account.ts";
import { brokerStandIn } from "../../test/services/broker.ts";
import { PEOPLE } from "../../test/services/frame/accounts.ts";
import { startStandIns } from "../../test/services/frame/stand-ins.ts";
import { signIn } from "../../test/signed-in.ts";
import { startWindowlessCore } from "../../test/windowless-core.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import { type SendMessage, sendMessage } from "../ai/client/send-message.ts";
import { dispatchAuthorBrokerCall } from "../ai/proposals/author-drafting.ts";
import { dispatchPedigreeCall } from "../ai/proposals/pedigree-tagging.ts";

test("anybody who is signed in gets proposals from the broker, and only the owner those of the studio", async () => {
  await using standIns = await startStandIns();
  await standIns.use(accountStandIn);
  const broker = await standIns.use(brokerStandIn);
  await using home = await worldOnDisk({});
  await using core = await startWindowlessCore({ dataFolder: home.dataFolder, env: standIns.env });
  const { bridge } = core;
  const candidateTypes = [
    { id: "character", name: "Character", fields: [{ id: "job", name: "Job", type: "text" }] },
  ];
  // The column mapping and the session analysis get the same candidate types, so both have only
  // the field job to fill.
  const sheet = { columns: ["Who", "Job"], sampleRows: [], candidateTypes };
  expect(await bridge.mappingPropose(sheet)).toMatchObject({ error: { kind: "no-key" } });
  await signIn(bridge);

  expect(await bridge.mappingPropose(sheet)).toMatchObject({
    proposal: { type: "character", fieldColumns: { job: "Job" } },
  });
  const text = "Jo: You meet Oda Vane.\n\n[Recording gap: lost]";
  // The passage stage is expected to return exactly this point, with the speaker worked into the
  // sentence and the recording gap left out. The reduce stage then takes it as input and refers
  // back to it by its id, p1.1.
  const point = { pointId: "p1.1", text: "Jo says: You meet Oda Vane." };
  expect(await bridge.sessionAnalysisPropose({ mode: "passage", text, candidateTypes })).toMatchObject({
    summary: [{ ...point, support: "stated" }],
    entities: [{ name: "Oda Vane", facts: [{ field: "job", support: "stated" }] }],
  });
  expect(await bridge.sessionAnalysisPropose({ mode: "reduce", points: [point] })).toMatchObject({
    summary: [{ mergedFrom: ["p1.1"] }],
  });

  const draft = { stage: "aliasing", system: "S", user: "Oda Vane" } as const;
  const scrape = {
    scrapeMetadata: { title: "Tides" },
    scrapeSite: "site",
    scrapeBodySample: "",
    libraryDigest: [],
  };
  // Owner-only channels reject the call, whereas the missing sign-in above came back as an error
  // value.
  await expect(bridge.authorBrokerDispatch(draft)).rejects.toThrow("Your access could not be checked");
  await expect(bridge.pedigreePropose(scrape)).rejects.toThrow("Your access could not be checked");
  // The credentials are spread last, so they win over any that the dispatch function put into the
  // call.
  const asOwner: SendMessage = (call) => sendMessage({ ...call, ...broker.as(PEOPLE.owner, "aal2") });
  expect(await dispatchAuthorBrokerCall(draft, undefined, asOwner)).toMatchObject({ content: '["Oda"]' });
  expect(await dispatchPedigreeCall(scrape, asOwner)).toMatchObject({
    proposal: { type: "primary", topics: ["tides"] },
  });
});
