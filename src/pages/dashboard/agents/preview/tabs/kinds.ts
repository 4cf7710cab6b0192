/** The rows of `shell/tab-kinds.ts`, each with its code once that has been read. */

import { kindForPath } from "../../../../../common/rules/preview/file-kinds.ts";
import type { IconName } from "../../../../design/icons.ts";
import { redrawPreview } from "../../model/preview/column.ts";
import type { PreviewTab, TabKind } from "../../model/preview/tabs.ts";
import { tabKinds } from "../column-state.ts";

const loading = new Map<string, Promise<TabKind>>();
const loaded = new Map<string, TabKind>();

export function loadKind(type: string): Promise<TabKind> {
  const kind = loading.get(type) ?? read(type);
  loading.set(type, kind);
  return kind;
}

/** Undefined while its code is being read. The column is drawn again after that. */
export function kindOf({ type }: PreviewTab): TabKind | undefined {
  void loadKind(type);
  return loaded.get(type);
}

export function iconOf({ pinned, icon, type }: PreviewTab): IconName {
  return pinned ? "pin" : (icon ?? tabKinds[type]!.icon);
}

export function typeForFile(path: string): string {
  return Object.entries(tabKinds).find(([, { files }]) => files?.includes(kindForPath(path)))?.[0] ?? "file";
}

async function read(type: string): Promise<TabKind> {
  const kind = await tabKinds[type]!.load();
  loaded.set(type, kind);
  redrawPreview();
  return kind;
}
