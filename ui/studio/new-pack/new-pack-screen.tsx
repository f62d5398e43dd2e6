/*
 * Shows the form for a new pack and carries it through to the saved pack. All input sits in one
 * form object, and the problem text, the import plan and the state of the create button are worked
 * out from it on each render. Pressing the button hands the form to createPack inside a work item,
 * which blocks the fields until it ends. Afterwards the user is taken to the new pack, or gets a
 * notification if they have left this route in the meantime.
 */
import { useMemo, useState } from "react";
import { Link, useNavigate } from "react-router";

import { packAudience } from "../../../common/packs/manifest.ts";
import { PACK_ARCHETYPES, PACK_AUDIENCES } from "../../../common/packs/vocabulary.ts";
import { useLeaveQuestion } from "../../ai/import-review/use-leave-question.ts";
import { inWords } from "../../../common/display-words.ts";
import { sayIfElsewhere } from "../../services/notifications.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Page } from "../../widgets/page.tsx";
import { RadioList } from "../../widgets/radio-list.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { ANOTHER_RUN, isRunning, useDraftRun } from "../draft-run/draft-run-store.ts";
import { ImportDropZone, ImportPreview } from "../import/import-parts.tsx";
import { ARCHETYPE_OFFERS } from "../shared/archetypes.ts";
import { LISTING_CATEGORIES } from "../shared/listing-drafts.ts";
import { versionProblem } from "../shared/pack-words.ts";
import { typeNameOf } from "../shared/studio-entries.ts";
import { StudioSection } from "../shared/studio-parts.tsx";
import { useGameSystems } from "../shared/use-pack-profiles.ts";
import { useWork, WorkNotice } from "../shared/use-work.tsx";
import { NEW_PACK_ROUTE, STUDIO_ROUTE, studioPackRoute } from "../studio-routes.ts";
import { createPack, firstImportPlan, type NewPackForm, newPackProblem } from "./create-pack.ts";

/**
 * The starting values, and also the mark of an untouched form: the screen compares the form with
 * this very object. It must therefore stay a single constant outside the component and must not be
 * changed in place.
 */
const BLANK: NewPackForm = {
  name: "",
  description: "",
  version: "1.0.0",
  audience: "Everyone",
  archetype: "starter",
  systems: [],
  category: "Starter sets",
  fill: "empty",
  topic: "",
  count: "10",
  read: null,
};

export function NewPackScreen() {
  // Called once from create, after the pack exists, and by the button that goes back without
  // saving.
  const navigate = useNavigate();
  const work = useWork();
  // Read through the store hook, so the import plan and the type names follow when the schemas
  // load or change. createPack takes its own reading when it runs.
  const schemas = useSchemasStore((state) => state.schemas);
  const { templates } = useGameSystems();
  // Starts with BLANK itself, not a copy, or the comparison below would take a fresh form for an
  // edited one.
  const [form, setForm] = useState(BLANK);
  // Merges into the state as it stands at the update, so two changes made before the next render
  // both survive. It builds a new object each time, which means a name typed and deleted again
  // still leaves the form counted as changed.
  const change = (part: Partial<NewPackForm>) => setForm((before) => ({ ...before, ...part }));
  // Asks only after the first change. It is off while work is busy, because the navigation to the
  // finished pack happens inside that work and must not be met with a question about discarding
  // it.
  useLeaveQuestion(
    form !== BLANK && !work.isBusy,
    "The pack you are describing is not created yet.",
    "Discard the new pack?",
  );
  // The selector answers yes or no, so progress within a run does not redraw this screen through
  // this hook.
  const hasOtherRun = useDraftRun(isRunning);
  // A run in progress stands in the way only of drafting with AI. A pack that starts empty or from
  // a file can still be created, and then just the checks of newPackProblem apply.
  const problem = form.fill === "ai" && hasOtherRun ? ANOTHER_RUN : newPackProblem(form);
  const { read, archetype } = form;
  // Typing a name or description leaves read, archetype and schemas alone, so the plan is not
  // rebuilt on each key press. Another kind of pack does rebuild it, because the default type
  // comes from the kind. An edit in the preview replaces read and has the same effect. The plan
  // here is for display; createPack builds its own from the same read.
  const plan = useMemo(
    () => (read ? firstImportPlan(read, archetype, schemas) : []),
    [read, archetype, schemas],
  );
  // The last argument supplies the message for a failure. It can say that nothing was saved
  // because createPack turns a failed import into a note instead of throwing.
  const create = () =>
    work.start(
      async () => {
        // Uses the form as it was when the button was pressed. The fields are inert while work is
        // busy, so it cannot drift from what is shown.
        const { packId, importNote } = await createPack(form);
        // Built once for both endings, the direct navigation and the link in the notification. The
        // address is checked after the await, since the user may have changed route while the pack
        // was being made. The import note travels in the router state, and is undefined when there
        // was no import.
        const to = studioPackRoute(packId);
        // Whoever has gone on to something else meanwhile is not fetched back.
        if (location.hash.startsWith(`#${NEW_PACK_ROUTE}`)) await navigate(to, { state: { importNote } });
        else sayIfElsewhere({ kind: "product", message: importNote ?? "The pack was created.", to });
      },
      () => "The pack was not created. Nothing was saved. Try again.",
    );
  // Changing the choice under first entries clears nothing: a topic or a file that was read stays
  // in the form and is back when the user returns to that choice. This does no harm to the result,
  // because newPackProblem and createPack look at the topic, count and file only for the choice
  // that uses them.
  return (
    <Page narrow className="studio" data-testid="cs-new-pack">
      <Link className="hvk-note" to={STUDIO_ROUTE}>
        All packs
      </Link>
      <RouteHero title="New pack" />
      <div className="studio-stack" inert={work.isBusy}>
        <div className="hvk-fields">
          <TextField
            label="Pack name"
            autoFocus
            maxLength={200}
            value={form.name}
            onChange={(name) => change({ name })}
            placeholder="Gods of the Salt Road"
          />
          <TextField
            label="Version"
            value={form.version}
            onChange={(version) => change({ version })}
            error={versionProblem(form.version)}
          />
          <TextAreaField
            label="Description"
            optional
            wide
            rows={2}
            value={form.description}
            onChange={(description) => change({ description })}
          />
          <SelectField
            label="Audience"
            allowEmpty={false}
            value={form.audience}
            options={PACK_AUDIENCES}
            onChange={(chosen) => change({ audience: packAudience(chosen) ?? "Everyone" })}
          />
          <SelectField
            label="Marketplace category"
            allowEmpty={false}
            value={form.category}
            options={LISTING_CATEGORIES}
            onChange={(category = "") => change({ category })}
          />
        </div>
        <StudioSection
          title="Kind of pack"
          about={`Holds ${inWords(ARCHETYPE_OFFERS[archetype].types.map((type) => typeNameOf(schemas, type).toLowerCase()))} entries. The Wizard can change that.`}
        >
          <RadioList
            label="Kind of pack"
            value={archetype}
            onChange={(chosen) => change({ archetype: chosen })}
            options={PACK_ARCHETYPES.map((value) => ({
              value,
              label: ARCHETYPE_OFFERS[value].title,
              note: ARCHETYPE_OFFERS[value].about,
            }))}
          />
        </StudioSection>
        <StudioSection
          title="Game systems"
          about="The general fields are always included. Tick the systems whose statistics the pack brings too."
        >
          <div className="studio-ticks">
            {templates.map(({ id, name }) => (
              <TickBox
                key={id}
                checked={form.systems.includes(id)}
                onChange={(on) =>
                  change({ systems: on ? [...form.systems, id] : form.systems.filter((one) => one !== id) })
                }
              >
                {name}
              </TickBox>
            ))}
          </div>
        </StudioSection>
        <StudioSection title="First entries">
          <div>
            <Segments
              label="First entries"
              value={form.fill}
              onChange={(fill) => change({ fill })}
              options={[
                { value: "empty", label: "Start empty" },
                { value: "import", label: "Import a file" },
                { value: "ai", label: "Draft with AI" },
              ]}
            />
          </div>
          {form.fill === "import" && (
            <ImportDropZone busy={work.isBusy} onRead={(chosen) => change({ read: chosen })} />
          )}
          {form.fill === "import" && read && (
            <ImportPreview read={read} plan={plan} onChange={(changed) => change({ read: changed })} />
          )}
          {form.fill === "ai" && (
            <div className="hvk-fields">
              <TextField
                label="Topic"
                value={form.topic}
                onChange={(topic) => change({ topic })}
                hint="Left empty, the description is the topic."
              />
              <TextField
                label="Entries to draft"
                inputMode="numeric"
                value={form.count}
                onChange={(count) => change({ count })}
                hint="You check the list before anything is drafted."
              />
            </div>
          )}
        </StudioSection>
        <WorkNotice work={work} />
        <div className="studio-row">
          <span className="hvk-note">{problem}</span>
          <div className="hvk-actions">
            <Button look="quiet" onClick={() => void navigate(STUDIO_ROUTE)}>
              Not now
            </Button>
            <Button
              look="primary"
              disabled={problem !== undefined}
              busy={work.isBusy}
              busyLabel="Creating…"
              onClick={create}
            >
              Create pack
            </Button>
          </div>
        </div>
      </div>
    </Page>
  );
}
