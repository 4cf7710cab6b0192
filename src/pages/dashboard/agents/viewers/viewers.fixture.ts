import { bridge } from "../../../../../test/pages/agents/view.ts";
import { until } from "../../../../../test/pages/harness.ts";
import type { PreviewFile } from "../../../../common/contract/records/preview.ts";
import { kindForPath } from "../../../../common/rules/preview/file-kinds.ts";
import { previewColumn } from "../model/preview/column.ts";
import type { OpenSettings } from "../model/preview/tabs.ts";
import { settled } from "../preview/column.fixture.ts";

/** Opens a file in the column. A change to the record that it answers is a change on disk. */
export async function openFile(
  name: string,
  more: Partial<PreviewFile> & { version?: string },
  settings?: OpenSettings,
): Promise<PreviewFile & { version?: string }> {
  const path = `/files/${name}`;
  const file = {
    path,
    name,
    kind: kindForPath(name),
    missing: false,
    size: 10,
    mtimeMs: 1,
    diff: "",
    ...more,
  };
  bridge.answer("resolvePath", () =>
    file.missing ? { ok: false, path } : { ok: true, path, isDirectory: false },
  );
  bridge.answer("previewReadFile", () => ({ ok: true, ...file }));
  await (await previewColumn()).openPath(path, settings);
  await until(() =>
    document.querySelector(
      `.agent-viewer[aria-label="${name}"], .agent-sheet, #agentPreviewNative:not([hidden])`,
    ),
  );
  await settled();
  return file;
}
