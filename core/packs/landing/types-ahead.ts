/**
 * A history records entries only of the types that the world already has. Into such a world a pack's new entry types go
 * first, in a save of their own; when the pack does not follow them, they leave again.
 */
import { ABSENT } from "../../../common/persistence.ts";
import { persistenceRouteOf, readLineageActivation } from "../../disk/lineage-fence.ts";
import { persistCrossFamilyIntent } from "../../entries/cross-family/cross-family-landing.ts";
import type { CrossFamilyMember, CrossFamilyOutcome } from "../../saving/cross-family-types.ts";
import type { LoadedArchive } from "../format/archive.ts";
import { AUTHORED } from "./pack-members.ts";
import { isLeftUnfinished } from "./refused-landing.ts";

/**
 * `land` saves the pack. The results begin with those of the types that went first. Never call it while holding the
 * world's lock.
 */
export async function landAfterItsTypes(
  root: string,
  { addedTypes }: LoadedArchive,
  land: () => Promise<CrossFamilyOutcome>,
): Promise<CrossFamilyOutcome> {
  const { route } = persistenceRouteOf(await readLineageActivation(root));
  if (addedTypes.length === 0 || route !== "tracked") return land();

  const save = (intent: string, members: CrossFamilyMember[]) =>
    persistCrossFamilyIntent(root, { intent, subsystem: "pack:entry-types", members }, {});
  const names = addedTypes.map(({ name }) => name).join(", ");
  const added = await save(
    `add the entry types of a pack: ${names}`,
    addedTypes.map((data) => ({
      family: "one-file",
      writer: "schema",
      address: { kind: "schema", id: data.id },
      data,
      expected: ABSENT,
      ...AUTHORED,
    })),
  );
  if (!added.ok) return added;

  const outcome = await land();
  if (!outcome.ok && !(await isLeftUnfinished(root, outcome))) {
    const removed = await save(
      `take back the entry types of a pack: ${names}`,
      addedTypes.map(({ id }, index) => ({
        family: "one-file-lifecycle",
        action: "delete",
        address: { kind: "schema", id },
        expected: added.results[index]?.token ?? ABSENT,
        ...AUTHORED,
      })),
    );
    if (!removed.ok) console.warn(`[devadidov] entry types of a refused pack stay: ${removed.error}`);
  }
  return outcome.ok ? { ...outcome, results: [...added.results, ...outcome.results] } : outcome;
}
