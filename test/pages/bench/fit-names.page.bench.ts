import "../../../src/pages/design/index.css";
import { h } from "../../../src/pages/design/elements.ts";
import { fitAll, fitMiddle } from "../../../src/pages/design/fit-middle.ts";
import { ms, percentile } from "../../bench/figures.ts";
import { assert, record, test } from "../harness.ts";

const ROWS = 125;
const MOST_LAYOUTS = 6;

test("fitting a long list of names", async () => {
  const names = Array.from({ length: ROWS }, (_, index) =>
    h(
      "span",
      { class: "t-row__name", "data-full": `checkout-flow-with-saved-cards-and-wallets-${index}` },
      "…",
    ),
  );
  const rows = names.map((name) =>
    h("div", { class: "t-row" }, name, h("span", { class: "t-row__meta" }, "2m")),
  );
  const list = document.body.appendChild(h("div", { class: "t-list", style: "width: 238px" }, ...rows));
  fitAll(list);
  await document.fonts.ready;

  const oneByOne = () => names.forEach(fitMiddle);
  const together = () => fitAll(list);
  const [slow, quick] = [medianTime(oneByOne), medianTime(together)];
  const [many, few] = [layoutsForced(list, oneByOne), layoutsForced(list, together)];
  assert.ok(names.every((name) => name.textContent.includes("…") && name.scrollWidth <= name.clientWidth));
  record({
    what: `Fitting ${ROWS} names`,
    measured: ms(quick),
    against: `${ms(slow)} one by one`,
    holds: quick < slow,
  });
  record({
    what: `Layouts for fitting ${ROWS} names`,
    measured: String(few),
    against: `${many} one by one; at most ${MOST_LAYOUTS}`,
    holds: few <= MOST_LAYOUTS,
  });
});

function medianTime(run: () => void): number {
  const times = Array.from({ length: 9 }, () => {
    const start = performance.now();
    run();
    return performance.now() - start;
  });
  return percentile(times, 0.5);
}

/** A layout is forced whenever a width is read after the list has changed. */
function layoutsForced(list: Element, run: () => void): number {
  const changes = new MutationObserver(() => {});
  const originals = Object.getOwnPropertyDescriptors(Element.prototype);
  const widths = ["clientWidth", "scrollWidth"] as const;
  let layouts = 0;
  changes.observe(list, { childList: true, subtree: true });
  for (const width of widths)
    Object.defineProperty(Element.prototype, width, {
      get() {
        if (changes.takeRecords().length > 0) layouts += 1;
        return originals[width].get?.call(this);
      },
    });
  run();
  for (const width of widths) Object.defineProperty(Element.prototype, width, originals[width]);
  changes.disconnect();
  return layouts;
}
