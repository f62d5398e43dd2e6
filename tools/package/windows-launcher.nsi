; Tavro.exe: starts Node without its console.
Target amd64-unicode
!include FileFunc.nsh
Name Tavro
OutFile "${FOLDER}/Tavro.exe"
Icon "${ICON}"
RequestExecutionLevel user
SilentInstall silent

Section
  System::Call 'kernel32::SetEnvironmentVariable(t "NODE_OPTIONS", p 0)'
  System::Call 'kernel32::SetEnvironmentVariable(t "NODE_PATH", p 0)'
  StrCpy $0 $EXEPATH
  System::Call 'kernel32::SetEnvironmentVariable(t "TAVRO_LAUNCHER", t r0)'
  ${GetParameters} $1
  ExecShell open "$EXEDIR\app\node.exe" '"$EXEDIR\app\core\main.js" $1' SW_HIDE
SectionEnd
