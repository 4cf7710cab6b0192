import { createSocket } from "node:dgram";
import { attempt } from "../../base/thrown.ts";

/** An address outside, which belongs to nobody. */
const OUTSIDE = "192.0.2.1";

/** The address that this computer has in the network, or VPN, by which it reaches the internet. Nothing is sent for this. */
export function ownAddress(): Promise<string> {
  return new Promise((resolve) => {
    const socket = createSocket("udp4");
    function tell(): void {
      resolve(attempt(() => socket.address().address) ?? "");
      attempt(() => socket.close());
    }
    socket.on("error", tell).connect(9, OUTSIDE, tell);
  });
}
