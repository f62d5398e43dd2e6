import type { Schema } from "../../../common/schemas.ts";
import { listOrNone } from "../../store/rules/stored-values.ts";
import { wikiLink, wikiLinkTarget } from "../../store/wiki-links.ts";
import { addPicturesToImages } from "../rich-text/add-pictures.ts";

/**
 * What changes in an entry that is given pictures as a whole. The first one becomes the picture that stands for it, if it
 * has none yet; the others are listed among its own.
 */
export function fieldsWithPictures(
  fields: Readonly<Record<string, unknown>>,
  schema: Pick<Schema, "fields"> | undefined,
  assetIds: readonly string[],
): Record<string, unknown> {
  const images = listOrNone(fields["images"]);
  const heroField = schema?.fields.find(({ type }) => type === "image_asset")?.id;
  const [first] = assetIds;
  const hasPicture = images.length > 0 || (heroField && wikiLinkTarget(fields[heroField]));
  const changes: Record<string, unknown> = {};
  if (heroField && first !== undefined && !hasPicture) changes[heroField] = wikiLink(first);
  const listed = Object.keys(changes).length > 0 ? assetIds.slice(1) : assetIds;
  addPicturesToImages({ images, onImagesChange: (next) => (changes["images"] = next) }, listed);
  return changes;
}
