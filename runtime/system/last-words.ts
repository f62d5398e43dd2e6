/** A message for when there is no browser to show one: by whatever the system has. */
import type { Platform } from "../application-types.ts";
import { runPowerShell, runProgram } from "./run-program.ts";

/** Resolves when it has been read, or when the system has no way to show it. */
export async function showSystemMessage(platform: Platform, title: string, text: string): Promise<void> {
  if (platform === "win32") {
    const script =
      "Add-Type -AssemblyName System.Windows.Forms; [Windows.Forms.MessageBox]::Show($env:BOX_TEXT, $env:BOX_TITLE)";
    await runPowerShell(script, { BOX_TITLE: title, BOX_TEXT: text });
    return;
  }
  const ways: [string, ...string[]][] =
    platform === "darwin"
      ? [
          [
            "osascript",
            "-e",
            "on run given",
            "-e",
            "display alert (item 1 of given) message (item 2 of given)",
            "-e",
            "end run",
            title,
            text,
          ],
        ]
      : [
          ["zenity", "--error", "--no-markup", `--title=${title}`, `--text=${text}`],
          ["kdialog", "--title", title, "--error", text],
          ["notify-send", "--urgency=critical", title, text],
          ["xmessage", "-center", text],
        ];
  for (const [program, ...args] of ways) if ((await runProgram(program, args)).kind !== "missing") return;
}
