/** The browser as an MCP server, so that an agent gets its pictures as pictures. Nothing is opened before the first call. */

import { fieldsOf, listOf } from "../../../common/rules/loose-json.ts";
import { serveMcp, toolFailure } from "../../base/sockets/mcp-stdio.ts";
import { askBrowser } from "./client.ts";
import { BROWSER_TOOL } from "./tool-description.ts";

await serveMcp({
  serverInfo: { name: "tamsel-browser", version: "0.1.0" },
  list: () => [BROWSER_TOOL],
  async call(name, given) {
    if (name !== BROWSER_TOOL.name) return toolFailure(`Unknown tool ${name}`);
    const { steps, observe } = fieldsOf(given);
    const { ok, text, image } = await askBrowser({ steps: listOf(steps), observe });
    return {
      content: [
        { type: "text", text },
        ...(image ? [{ type: "image", data: image, mimeType: "image/jpeg" }] : []),
      ],
      ...(!ok && { isError: true }),
    };
  },
});
