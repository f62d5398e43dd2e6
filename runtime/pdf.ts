import type { DevToolsSession } from "./devtools.ts";
import type { PdfOptions } from "./window-types.ts";

export async function pdfOf(session: DevToolsSession, options: PdfOptions): Promise<Uint8Array> {
  const { margins, preferPageSize, headerTemplate, footerTemplate, ...sameNames } = options;
  const { data } = await session.send("Page.printToPDF", {
    ...sameNames,
    ...(preferPageSize === undefined ? {} : { preferCSSPageSize: preferPageSize }),
    ...(margins && {
      marginTop: margins.top,
      marginRight: margins.right,
      marginBottom: margins.bottom,
      marginLeft: margins.left,
    }),
    ...((headerTemplate ?? footerTemplate) !== undefined && {
      displayHeaderFooter: true,
      // The browser prints its own line where none is given.
      headerTemplate: headerTemplate ?? "<span></span>",
      footerTemplate: footerTemplate ?? "<span></span>",
    }),
  });
  return new Uint8Array(Buffer.from(String(data), "base64"));
}
