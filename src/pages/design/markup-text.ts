/** For the few drawings that the design system hands out as markup. Everything else is built with `h`. */

export const escapeMarkup = (text: string): string =>
  text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;").replaceAll('"', "&quot;");

export const classNames = (...names: (string | false | undefined)[]): string =>
  names.filter(Boolean).join(" ");

/** The markup is trusted: text from outside must have been escaped. */
export function parseMarkup(markup: string): DocumentFragment {
  const template = document.createElement("template");
  template.innerHTML = markup;
  return document.adoptNode(template.content);
}

export const parseElement = <Kind extends Element>(markup: string): Kind =>
  parseMarkup(markup).firstElementChild as Kind;

/** What a caller puts into a menu or a dialog: nodes, or markup whose safety is the caller's. */
export type Content = Node | string;

export const contentNode = (content: Content): Node =>
  typeof content === "string" ? parseMarkup(content) : content;
