/** Puts a file at a fixed place, over whatever stood there. It lands with its row in the register, or neither does. */
import type { AssetLane } from "../../../common/assets.ts";
import { ABSENT } from "../../../common/persistence.ts";
import { hashFileContent, sha256OfBytes } from "../../disk/file-content-hash.ts";
import { generateObjectUid } from "../../disk/object-uid.ts";
import { resolveInsideRoot } from "../../disk/world-file-access.ts";
import type { AssetManifestChange } from "../../formats/asset-manifest.ts";
import type { CrossFamilyMember } from "../../saving/cross-family-types.ts";
import {
  type BuildCrossFamilyIntent,
  persistBuiltCrossFamilyIntent,
} from "../cross-family/cross-family-landing.ts";
import { readRegister } from "./asset-import.ts";

export interface AssetRegistration {
  /** That of the file it replaced. Absent when the register can take no rows. */
  assetUid?: string;
  /** The register can take no rows, so the file that it may describe was left as it is. */
  replacementFailed: boolean;
}

/** Throws the sentence of a refusal. */
export async function registerAssetAtPath(
  root: string,
  bytes: Uint8Array,
  path: string,
  kind: AssetLane,
): Promise<AssetRegistration> {
  const sha256 = sha256OfBytes(bytes);
  const registration: AssetRegistration = { replacementFailed: false };

  const decideLocked: BuildCrossFamilyIntent = async () => {
    const present = await hashFileContent(resolveInsideRoot(root, path));
    if (present.state === "unreadable")
      return { ok: false, status: "unreadable-target", error: present.detail };
    const register = await readRegister(root);
    const takesRows = !("status" in register) && register.notice === undefined;
    registration.replacementFailed = !takesRows && present.state === "present";
    if (registration.replacementFailed) return { ok: true, intent: null };

    const members: CrossFamilyMember[] = [
      {
        family: "opaque",
        relativePath: path,
        sourceBytes: bytes,
        contentHash: sha256,
        size: bytes.length,
        media: kind,
        expected: present.state === "present" ? present.hash : ABSENT,
        derivation: "authored",
      },
    ];
    if (takesRows) {
      const row = register.rows.find((one) => one.path === path);
      const assetUid = (registration.assetUid = row?.asset_uid ?? generateObjectUid());
      if (row?.sha256 === sha256 && members[0]?.expected === sha256) return { ok: true, intent: null };
      const change: AssetManifestChange = row
        ? { op: "update", assetUid, sha256, path, kind }
        : {
            op: "add",
            record: { asset_uid: assetUid, sha256, path, kind, imported_at: new Date().toISOString() },
          };
      members.push({
        family: "asset-manifest",
        changes: [change],
        expected: register.token,
        derivation: "generated",
        causedByIndex: 0,
      });
    }
    return { ok: true, intent: { intent: `place ${kind} ${path}`, subsystem: "asset-import", members } };
  };

  const outcome = await persistBuiltCrossFamilyIntent(root, decideLocked, {});
  if (!outcome.ok) throw new Error(outcome.error);
  return registration;
}
