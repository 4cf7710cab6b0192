import type { RemoteStatus } from "../../../common/contract/remote.ts";
import { countLabel } from "../../shared/formats.ts";

interface StateLine {
  text: string;
  tone: "" | "on" | "warn" | "error";
  lead: "" | "spinner" | "warning" | "dot";
}

/** Where sharing stands, in one line. */
export function stateLine({ state, mode, connected, projectName, clients }: RemoteStatus): StateLine {
  const isLocal = mode === "local";
  if (state === "starting")
    return { text: isLocal ? "Starting" : "Connecting to Tamsel", tone: "", lead: "spinner" };
  if (state === "error")
    return {
      text: isLocal ? "Could not turn on remote access" : "Could not share agents",
      tone: "error",
      lead: "warning",
    };
  if (state === "off") return { text: "Not sharing", tone: "", lead: "" };
  if (!isLocal && !connected) return { text: "Reconnecting to Tamsel", tone: "warn", lead: "spinner" };
  const count = clients > 0 ? ` · ${countLabel(clients, isLocal ? "browser" : "phone")} connected` : "";
  return { text: `Sharing${projectName && ` ${projectName}`}${count}`, tone: "on", lead: "dot" };
}

export function errorOf({ state, mode, error }: RemoteStatus): string {
  if (error || state !== "error") return error;
  return mode === "local"
    ? "Remote access could not start. Try again."
    : "Could not share agents. Check your connection and try again.";
}
