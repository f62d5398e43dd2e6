/*
 * Runs the import from choosing a source to the finished packs. Reading builds a draft and pairs
 * it with a snapshot of the studio world, from which problems and canCreate are worked out at each
 * render. Creating reads the world again, saves the lists and then makes the packs, taking each
 * finished pack out of the draft. Both jobs go through whileBusy and report failure as a returned
 * sentence.
 */
import { useState } from "react";
import { useNavigate } from "react-router";

import { counted } from "../../../common/display-words.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { sayIfElsewhere } from "../../services/notifications.ts";
import { newDraft } from "../../store/edit-drafts.ts";
import { useEnumListsStore } from "../../store/enum-lists-store.ts";
import { usePackRegistryStore } from "../../store/pack-registry-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { worldEntries } from "../shared/pack-saves.ts";
import { failureOf } from "../shared/use-work.tsx";
import { PICK_LIST_PACKS_ROUTE, STUDIO_ROUTE } from "../studio-routes.ts";
import { buildPacksDraft, kept, type PacksDraft, withRemoved } from "./pack-draft.ts";
import { canCreate, listsToSave, packToCreate, problemsOf, type StudioWorld } from "./pack-plan.ts";

interface Picked {
  label: string;
  draft: PacksDraft;
  world: StudioWorld;
}

async function readStudioWorld(): Promise<StudioWorld> {
  const [lists, packs] = await Promise.all([bridge().enumListsList(), bridge().packRegistryList()]);
  return { lists, packs, entries: worldEntries() };
}

export function usePickListImport() {
  const navigate = useNavigate();
  const [picked, setPicked] = useState<Picked>();
  const [busy, setBusy] = useState<"zip" | "folder" | "create">();
  const [progress, setProgress] = useState("");
  const [problem, setProblem] = useState<string>();
  // Edits the newest state, not the one captured at render, so pack after pack can be taken out
  // during one run of create. Before a choice it does nothing.
  const change = (edit: (draft: PacksDraft) => PacksDraft) =>
    setPicked((now) => now && { ...now, draft: edit(now.draft) });

  async function whileBusy(
    what: NonNullable<typeof busy>,
    work: () => Promise<string | undefined>,
  ): Promise<void> {
    setBusy(what);
    setProblem(undefined);
    // The work must turn its failures into text: a rejection would skip the lines below and busy
    // would stay set.
    const failed = await work();
    setProblem(failed);
    if (failed) sayIfElsewhere({ kind: "problem", message: failed, to: PICK_LIST_PACKS_ROUTE });
    setBusy(undefined);
  }

  async function read(kind: "zip" | "folder"): Promise<string | undefined> {
    try {
      const answer = await bridge().pickListImportRead(kind);
      // Without a problem text the read just ends, and an earlier choice stays on screen.
      if (!answer.ok) return "problem" in answer ? answer.problem : undefined;
      const draft = buildPacksDraft(answer.files);
      if (draft.packs.length === 0)
        return `No pack folders were found in ${answer.label}. Each pack needs a folder with a pack.yaml file and an _enums folder.`;
      // The world is awaited before setPicked runs, so a failure here leaves the earlier choice
      // whole.
      setPicked({ label: answer.label, draft, world: await readStudioWorld() });
      return undefined;
    } catch {
      return "The files could not be read. Nothing was saved. Try again.";
    }
  }

  async function create({ label, draft }: Picked): Promise<string | undefined> {
    const titles: string[] = [];
    // Held from the start and compared before each pack is made, since another world can be opened
    // during the awaits.
    const { path } = useWorldStore.getState();
    const asNew = newDraft();
    try {
      setProgress("Creating…");
      const world = await readStudioWorld();
      // Puts the fresh world on screen before the check, so a refusal comes together with the
      // problems that caused it.
      setPicked({ label, draft, world });
      if (!canCreate(draft, world))
        return "Something changed in the studio world since the files were read. Check the problems below.";

      // Lists go before packs, because a manifest names its lists by id. After a stop between the
      // two, the next try skips the lists already stored.
      const lists = listsToSave(draft, world, new Date().toISOString());
      for (const [index, list] of lists.entries()) {
        setProgress(`Saving list ${index + 1} of ${lists.length}…`);
        await useEnumListsStore.getState().upsert(list, asNew);
      }
      for (const pack of kept(draft.packs)) {
        if (useWorldStore.getState().path !== path) throw new Error("another world was opened");
        await usePackRegistryStore.getState().createPack(...packToCreate(pack));
        titles.push(pack.name);
        // So that another try is for the others.
        change((now) => withRemoved(now, pack.key, { removed: true }));
      }
      const importNote = `Created ${counted(titles.length, "pick-list pack")}: ${titles.join(", ")}.`;
      // Whoever has gone on to something else meanwhile is not fetched back.
      if (location.hash.startsWith(`#${PICK_LIST_PACKS_ROUTE}`))
        void navigate(STUDIO_ROUTE, { state: { importNote } });
      else sayIfElsewhere({ kind: "product", message: importNote, to: PICK_LIST_PACKS_ROUTE });
      return undefined;
    } catch (error) {
      console.warn("[devadidov] pick-list packs were not all created:", error);
      // Tells a stop after some packs, which are then named, from one before the first, when at
      // most lists were saved.
      if (titles.length > 0) {
        const { text } = failureOf(error, "The rest were not created. Try again for the others.");
        return `Created ${titles.join(", ")}, then stopped. ${text}`;
      }
      return failureOf(
        error,
        "The packs were not created. Pick lists saved before the problem stay in the studio world. Try again.",
      ).text;
    }
  }

  return {
    picked,
    busy,
    progress,
    problem,
    change,
    problems: picked ? problemsOf(picked.draft, picked.world) : [],
    canCreate: picked !== undefined && canCreate(picked.draft, picked.world),
    pick: (kind: "zip" | "folder") => void whileBusy(kind, () => read(kind)),
    create: () => void (picked && whileBusy("create", () => create(picked))),
  };
}
