import { useId, useState } from "react";

import { Button } from "../widgets/button.tsx";
import { AudioDevicesPanel } from "./audio-devices-panel.tsx";

/** The panel exists only while it is open: showing it starts the bridge program. */
export function AudioDevicesDisclosure({ label = "Microphone and speakers" }: { label?: string }) {
  const [isOpen, setOpen] = useState(false);
  const id = useId();
  return (
    <div className="discord-devices">
      <Button aria-expanded={isOpen} aria-controls={id} onClick={() => setOpen(!isOpen)}>
        {isOpen ? "Hide microphone and speakers" : `${label}…`}
      </Button>
      {isOpen && <AudioDevicesPanel id={id} />}
    </div>
  );
}
