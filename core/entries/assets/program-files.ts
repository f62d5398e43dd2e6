/*
 * Which files of a world are never handed to the system to open. It would run them, and a world may come from a stranger.
 * The endings of all three systems count everywhere: a system may be set up to run another's programs.
 */
import { realpath, stat } from "node:fs/promises";
import { basename } from "node:path";

import { readBeginning } from "../../base/plain-files.ts";

const ENDINGS_THAT_RUN = new Set(
  [
    // Programs, and what is loaded as one.
    "exe com scr pif cpl dll ocx sys drv xll wll msc hta chm hlp gadget xbap jar jnlp air appimage run bin elf out so",
    // Scripts.
    "bat cmd ps1 ps1xml ps2 psc1 psc2 psd1 psm1 msh msh1 msh2 vb vbe vbs js jse mjs cjs ws wsc wsf wsh sct reg inf ins isp",
    "sh bash zsh csh ksh fish command tool py pyc pyo pyw pyz pyzw pl rb php lua tcl ahk au3 scpt scptd applescript osas",
    // Installers, and disks that are mounted with what starts from them.
    "msi msp mst msu msix msixbundle appx appxbundle appinstaller application diagcab diagpkg ppkg vsto vsix iso img vhd",
    "vhdx pkg mpkg dmg mobileconfig deb rpm snap flatpak flatpakref flatpakrepo apk",
    // Shortcuts, which name something else to open.
    "lnk url website scf shb shs appref-ms settingcontent-ms library-ms search-ms searchconnector-ms theme themepack",
    "deskthemepack rdp wsb desktop directory kdelnk webloc inetloc fileloc afploc ftploc vncloc terminal term alias",
    // Bundles: folders that macOS starts or installs.
    "app appex action workflow wflow bundle plugin kext prefpane saver service qlgenerator mdimporter osax xpc wdgt",
  ].flatMap((endings) => endings.split(" ")),
);

/** How the programs of all systems begin: Linux and macOS go by content too, and may be set up to run those of Windows. */
const BEGINNINGS_THAT_RUN = [
  // Scripts.
  /^#![ \t]*\//,
  // Programs of Linux, Windows and macOS, and those of Java.
  /^\x7fELF/,
  /^MZ/,
  /^(?:[\xce\xcf]\xfa\xed\xfe|\xfe\xed\xfa[\xce\xcf])/,
  /^\xca\xfe\xba[\xbe\xbf]/,
  // Archives of Java, by their first file or the mark behind its name; others begin as documents do.
  /^PK[^]{28}(?:META-INF\/MANIFEST\.MF|[^]{0,200}\xfe\xca\0\0)/,
  // Packages of Linux.
  /^!<arch>\ndebian/,
  /^\xed\xab\xee\xdb/,
  /^[^]{0,256}<jnlp/,
  // Launchers, shortcuts and aliases. Comments may stand before a launcher's first line.
  /^[^]{0,32}\[(?:KDE )?Desktop (?:Entry|Action)/,
  /^\[(?:InternetShortcut|DEFAULT)\]/,
  /^L\0{3}/,
  /^book\0{4}mark/,
];

/** Judged by the name it is asked for, and by the file that this name stands for. */
export async function wouldRun(file: string): Promise<boolean> {
  const real = await realpath(file);
  const endings = [file, real].map(endingOf);
  if (endings.some((ending) => ENDINGS_THAT_RUN.has(ending))) return true;
  const facts = await stat(real);
  if (facts.isDirectory()) return false;
  if (endings.includes("") && (facts.mode & 0o111) !== 0) return true;
  const beginning = (await readBeginning(real, 300)).toString("latin1");
  return BEGINNINGS_THAT_RUN.some((known) => known.test(beginning));
}

/** Windows drops dots and blanks at the end of a name, and reads `::$DATA` behind it as the file itself. */
function endingOf(file: string): string {
  const name = basename(file)
    .replace(/::.*$/, "")
    .replace(/[. ]+$/, "");
  return name.includes(".") ? name.slice(name.lastIndexOf(".") + 1).toLowerCase() : "";
}
