import { networkInterfaces } from "node:os";

/** Whether the computer is on any network at all. Nothing is sent to find out. */
export function isNetworkUp(interfaces = networkInterfaces()): boolean {
  return Object.values(interfaces).some((addresses) =>
    addresses?.some(
      // Every card gives itself a link-local address, connected or not.
      ({ internal, address }) => !internal && !address.startsWith("fe80:") && !address.startsWith("169.254."),
    ),
  );
}
