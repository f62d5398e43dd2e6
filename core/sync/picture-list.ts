/** History records a picture only together with its row in the world's picture list. */
import type { AssetRecord } from "../../common/assets.ts";
import type { ByteToken } from "../../common/persistence.ts";
import { codeOrMessage } from "../../common/unknown-values.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { generateObjectUid } from "../disk/object-uid.ts";
import { readEntryFile } from "../disk/world-file-access.ts";
import {
  type AssetManifestChange,
  assetManifestRelativePath,
  parseAssetManifestText,
} from "../formats/asset-manifest.ts";
import type { CrossFamilyMember } from "../saving/cross-family-types.ts";

interface UsablePictureList {
  ok: true;
  token: ByteToken;
  rows: readonly AssetRecord[];
}

/** `reason` is the first half of a sentence. */
export async function readPictureList(
  root: string,
): Promise<UsablePictureList | { ok: false; reason: string }> {
  const name = `the picture list (${assetManifestRelativePath})`;
  try {
    const text = await readEntryFile(root, assetManifestRelativePath);
    if (text === null) return { ok: true, token: "absent", rows: [] };
    const list = parseAssetManifestText(text);
    if (list.state !== "valid") return { ok: false, reason: `${name} is damaged` };
    return { ok: true, token: entryByteHash(text), rows: list.assets };
  } catch (error) {
    return { ok: false, reason: `${name} could not be read (${codeOrMessage(error)})` };
  }
}

export function isPicture(member: CrossFamilyMember) {
  return member.family === "opaque";
}

/** The members, followed by the change of the list that their pictures need, if they need one. */
export function withPictureRows(
  members: readonly CrossFamilyMember[],
  list: UsablePictureList,
  now: Date,
): readonly CrossFamilyMember[] {
  const rows = new Map(list.rows.map((row) => [row.path, row]));
  const changes = members.filter(isPicture).flatMap((picture): AssetManifestChange[] => {
    const { relativePath: path, contentHash: sha256 } = picture;
    const row = rows.get(path);
    // Also when the row is right and only its file was gone: history takes no picture without a change of its row.
    if (row) {
      const { asset_uid: assetUid, kind, source, retouched } = row;
      // Who changed it on the other computer is not known: perhaps the person, whose work no pack may replace.
      const isRetouched = source !== undefined && (retouched || sha256 !== row.sha256);
      return [{ op: "update", assetUid, sha256, path, kind, ...(isRetouched && { retouched: true }) }];
    }
    const imported_at = now.toISOString();
    return [
      { op: "add", record: { asset_uid: generateObjectUid(), sha256, path, kind: "image", imported_at } },
    ];
  });
  if (changes.length === 0) return members;
  const causedByIndex = members.findIndex(isPicture);
  return [
    ...members,
    { family: "asset-manifest", changes, expected: list.token, derivation: "generated", causedByIndex },
  ];
}
