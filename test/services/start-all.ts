import { readFile } from "node:fs/promises";

import { hum } from "../fake-microphone.ts";
import { ALL_SERVICES } from "./all-services.ts";
import { companionStandIn } from "./companion.ts";
import { type DiscordStandIn, discordStandIn } from "./discord.ts";
import { PEOPLE } from "./frame/accounts.ts";
import { startStandIns } from "./frame/stand-ins.ts";
import { accountStandIn } from "./account.ts";
import { speechModelStandIn } from "./speech-model.ts";
import { toySpeechModel } from "./toy-speech-model.ts";

const TURN_MS = 5000;
const WAV_HEADER_BYTES = 44;

/** Whoever is in a call and not muted speaks in turn. `TAVRO_VOICE` names what they say: a WAV file, mono at 16 kHz. */
async function giveVoices({ world }: DiscordStandIn): Promise<NodeJS.Timeout> {
  const file = process.env["TAVRO_VOICE"];
  const recording = file === undefined ? null : await readFile(file);
  const speech = recording
    ? new Int16Array(Uint8Array.from(recording.subarray(WAV_HEADER_BYTES)).buffer)
    : hum(2000);
  let turn = 0;
  return setInterval(() => {
    const talking = world.bridges.filter(({ isInCall, switches }) => isInCall && !switches.muted);
    const speaker = talking[turn++ % talking.length];
    if (!speaker?.user) return;
    for (const listener of world.inCall(speaker.lobbyId)) listener.overhear(speaker.user, speech);
  }, TURN_MS).unref();
}

/** Every stand-in on one state, and what somebody needs to know to use them. */
export async function startAllServices() {
  const standIns = await startStandIns();
  for (const service of ALL_SERVICES) await standIns.use(service);
  await standIns.use(companionStandIn);
  // There is no mailbox, so whoever signs up by hand reads the mail in the terminal.
  (await standIns.use(accountStandIn)).onMail = ({ to, code, link }) =>
    console.error(`Mail to ${to}: ${code} ${link ?? ""}`);
  (await standIns.use(speechModelStandIn)).publish(toySpeechModel());
  const voices = await giveVoices(await standIns.use(discordStandIn));
  const accounts = Object.values(PEOPLE).map(({ email, password, role }) => ({ email, password, role }));
  const stop = () => {
    clearInterval(voices);
    return standIns[Symbol.asyncDispose]();
  };
  return { env: standIns.env, accounts, stop };
}
