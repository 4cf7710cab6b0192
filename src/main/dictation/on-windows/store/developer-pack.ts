/** Expansions that a programmer can add in one go, and take away again. */
import type { Expansion } from "../../../../common/contract/records/dictation-lists.ts";
import { foldAscii } from "./limits.ts";

export const DEVPACK_VERSION = "v1";
export const DEVPACK_SOURCE = `devpack:${DEVPACK_VERSION}`;

export const DEVELOPER_PACK: Pick<Expansion, "trigger" | "expanded_text">[] = Object.entries({
  "todo comment": "// TODO:",
  "fixme comment": "// FIXME:",
  "console log it": "console.log()",
  "print debug line": "print()",
  "arrow function": "() => {}",
  "try catch block": "try {} catch (error) {}",
  "use client directive": "'use client'",
  "if name main": "if __name__ == '__main__':",
  "type ignore comment": "# type: ignore",
  "eslint disable line": "// eslint-disable-next-line",
  "react use state hook": "const [state, setState] = useState();",
}).map(([trigger, expanded_text]) => ({ trigger, expanded_text }));

/** Whether it came with the developer pack, of whichever version. */
export function isDevpack({ source }: Pick<Expansion, "source">): boolean {
  return foldAscii(source).startsWith("devpack:");
}
