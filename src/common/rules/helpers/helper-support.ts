import type { AgentCli } from "../../contract/records/clis.ts";

/** What can be done with a CLI's helpers. */
export interface HelperSupport {
  /** The app follows them. */
  list: boolean;
  /** A note reaches a running helper through the main agent, which passes it on. */
  relays: boolean;
  /** Why a note can't reach one. */
  reason: string;
}

const RELAYS: HelperSupport = { list: true, relays: true, reason: "" };
const follows = (reason: string): HelperSupport => ({ list: true, relays: false, reason });

const SUPPORT: Partial<Record<AgentCli, HelperSupport>> = {
  claude: RELAYS,
  codex: RELAYS,
  grok: RELAYS,
  agy: follows("agy cannot pass a message to its helpers from here."),
  muse: follows("Muse Code cannot message its helpers."),
  cursor: follows(
    "Send instructions in the main Cursor chat. Cursor cannot take a message for one helper from here.",
  ),
};

export function helperSupport(cli: string): HelperSupport {
  const known = Object.hasOwn(SUPPORT, cli) ? SUPPORT[cli as AgentCli] : undefined;
  return known ?? { list: false, relays: false, reason: "Tamsel does not track helpers for this agent yet." };
}
