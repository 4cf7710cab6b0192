/** A workbook's parts as small trees. Prefixes of names are dropped, since every writer chooses its own. */
import { SaxesParser } from "saxes";

export interface XmlNode {
  name: string;
  attributes: Record<string, string | undefined>;
  children: XmlNode[];
  text: string;
}

const CHUNK_CHARS = 65_536;

const localName = (name: string) => name.slice(name.indexOf(":") + 1);

/** Each element with one of the names, whole. Only one chunk's worth is held at a time, however long the part is. */
export function* elementsOf(xml: string, ...names: string[]): Generator<XmlNode> {
  const parser = new SaxesParser({ position: false });
  const open: XmlNode[] = [];
  const done: XmlNode[] = [];
  parser.on("opentag", (tag) => {
    const name = localName(tag.name);
    if (open.length === 0 && !names.includes(name)) return;
    const node = { name, attributes: tag.attributes as XmlNode["attributes"], children: [], text: "" };
    open.at(-1)?.children.push(node);
    open.push(node);
  });
  for (const event of ["text", "cdata"] as const)
    parser.on(event, (text) => {
      if (open.length > 0) open.at(-1)!.text += text;
    });
  parser.on("closetag", () => {
    const node = open.pop();
    if (node && open.length === 0) done.push(node);
  });
  for (let at = 0; at < xml.length; at += CHUNK_CHARS) {
    parser.write(xml.slice(at, at + CHUNK_CHARS));
    yield* done.splice(0);
  }
  if (xml) parser.close();
}

export function firstElement(xml: string, name: string): XmlNode | undefined {
  return elementsOf(xml, name).next().value;
}

export function child(node: XmlNode | undefined, name: string): XmlNode | undefined {
  return node?.children.find((one) => one.name === name);
}

/** Under whatever prefix it was written. */
export function attribute({ attributes }: XmlNode, name: string): string | undefined {
  return Object.entries(attributes).find(([written]) => localName(written) === name)?.[1];
}
