/** Which files a tool row wrote. A read, a search or a command that names a path is no sign of an edit. */
import type { ToolMessage } from "../../contract/records/chat-message.ts";
import { parseJson, textOf } from "../loose-json.ts";

const WRITING_TOOLS = [
  "edit",
  "write",
  "multiedit",
  "notebookedit",
  "write_to_file",
  "replace_file_content",
  "multi_replace_file_content",
  "create_file",
  "apply_patch",
  "search_replace",
  "edit_file",
  "write_file",
];

/** As the agent wrote them, from the row's line and from its saved edit. */
export function writtenPaths(row: ToolMessage): string[] {
  if (row.refused) return [];
  const { files = [], morePaths = [] } = row.edit ?? {};
  return [...new Set([...editedPaths(row), ...files.map(({ path }) => path), ...morePaths])];
}

/** A call's line is either its input as JSON, perhaps cut short, or a path with a line range and a remark. */
export function editedPaths({ name = "", text }: Pick<ToolMessage, "name" | "text">): string[] {
  if (!WRITING_TOOLS.includes(name.toLowerCase())) return [];
  const paths = /^(?:\[\s*)?\{\s*"/.test(text)
    ? [...text.matchAll(/"path"\s*:\s*("(?:[^"\\]|\\.)*")/g)].map(([, quoted = ""]) =>
        textOf(parseJson(quoted)),
      )
    : [(text.split(" · ", 1)[0] ?? "").trim().replace(/:\d+(?:-\d+)?$/, "")];
  return [...new Set(paths)].filter(Boolean);
}
