/**
 * The box that a chart is drawn in. Cards are built anew with their rows, but a drawn chart is kept: a plot that comes
 * into the page takes over the canvas of one with the same source that has left it, and never of one that is still there.
 */
import {
  ArcElement,
  BarController,
  BarElement,
  CategoryScale,
  Chart,
  DoughnutController,
  Filler,
  Legend,
  LinearScale,
  LineController,
  LineElement,
  PieController,
  PointElement,
  ScatterController,
  Tooltip,
} from "chart.js";
import type { ChartSpec } from "../../../../../common/rules/answers/chart-spec.ts";
import { h } from "../../../../design/elements.ts";
import { pngOf } from "./card.ts";
import { chartColors, chartConfig } from "./chart-config.ts";

/** How many charts are kept, unless more than that are in the page. */
const CHART_CACHE_MAX = 40;
const TAG = "agent-chart-plot";

interface Drawn {
  chart: Chart;
  plot: ChartPlot;
  theme: string | undefined;
}

interface PlotParts {
  source: string;
  spec: ChartSpec;
  /** Called if the card that held the chart before was showing its numbers. */
  showNumbers(): void;
  /** Called if the library can't draw the chart. */
  failed(): void;
}

/** The one that was last put into the page comes last. */
const drawnCharts = new Set<Drawn>();

export function chartPlot(parts: PlotParts): ChartPlot {
  if (!customElements.get(TAG)) install();
  return new ChartPlot(parts);
}

function install(): void {
  customElements.define(TAG, ChartPlot);
  Chart.register(
    BarController,
    LineController,
    PieController,
    DoughnutController,
    ScatterController,
    BarElement,
    LineElement,
    PointElement,
    ArcElement,
    CategoryScale,
    LinearScale,
    Filler,
    Legend,
    Tooltip,
  );
  const takeTypeface = () => {
    const family = getComputedStyle(document.documentElement).getPropertyValue("--font-ui");
    Object.assign(Chart.defaults.font, { family, size: 12 });
  };
  takeTypeface();
  new MutationObserver(() => {
    takeTypeface();
    for (const { plot } of drawnCharts) if (plot.isConnected) plot.paint();
  }).observe(document.documentElement, { attributeFilter: ["data-agent-theme"] });
}

class ChartPlot extends HTMLElement {
  readonly #parts: PlotParts;
  #drawn: Drawn | undefined;
  #leftAt: CSSNumberish | null = null;
  readonly #sizes = new ResizeObserver(() => (this.#drawn || isInWindow(this)) && this.paint());
  /** A long chat may hold a hundred charts, of which only those that come near are drawn. */
  readonly #sight = new IntersectionObserver((seen) => seen.at(-1)!.isIntersecting && this.paint(), {
    scrollMargin: "300px",
  } as IntersectionObserverInit);

  constructor(parts: PlotParts) {
    super();
    this.#parts = parts;
  }

  connectedCallback(): void {
    // The card that this one replaces leaves the page later in the same draw.
    queueMicrotask(() => this.isConnected && this.#takeOver());
    this.#sizes.observe(this);
    this.#sight.observe(this);
  }

  disconnectedCallback(): void {
    this.#leftAt = document.timeline.currentTime;
    this.#sizes.disconnect();
    this.#sight.disconnect();
  }

  /** Brings the chart to this size and the theme. */
  paint(): void {
    const { clientWidth: width, clientHeight: height } = this;
    const theme = document.documentElement.dataset.agentTheme;
    if (!this.#drawn) {
      if (width) this.#draw(width, height);
      return;
    }
    const { chart } = this.#drawn;
    if (this.#drawn.theme !== theme) {
      const { data, options } = this.#config();
      Object.assign(chart, { data, options }).update("none");
      this.#drawn.theme = theme;
    }
    const fits =
      chart.width === width && chart.height === height && chart.currentDevicePixelRatio === devicePixelRatio;
    if (width && !fits) chart.resize(width, height);
  }

  async png(): Promise<Uint8Array> {
    const canvas = this.querySelector("canvas")!;
    return pngOf(canvas, canvas.width, canvas.height, chartColors(this.#card()).surface);
  }

  #card(): Element {
    return this.closest(".agent-drawing")!;
  }

  #config() {
    return chartConfig(this.#parts.spec, chartColors(this.#card()));
  }

  #takeOver(): void {
    if (this.#drawn) return;
    const free = [...drawnCharts].filter(
      ({ plot }) => !plot.isConnected && plot.#parts.source === this.#parts.source,
    );
    // A plot that left in this very frame is that of the card which this one replaces.
    const replaced = free.find(({ plot }) => plot.#leftAt === document.timeline.currentTime);
    const left = replaced ?? free[0];
    if (!left) return;
    if (replaced?.plot.hidden) this.#parts.showNumbers();
    left.plot.#drawn = undefined;
    left.plot = this;
    this.#drawn = left;
    this.append(left.chart.canvas);
    drawnCharts.delete(left);
    drawnCharts.add(left);
  }

  #draw(width: number, height: number): void {
    const label = `${this.#parts.spec.title || "Chart"}. Use the table button for the numbers.`;
    const canvas = this.appendChild(h("canvas", { width, height, role: "img", "aria-label": label }));
    try {
      const theme = document.documentElement.dataset.agentTheme;
      this.#drawn = { chart: new Chart(canvas, this.#config()), plot: this, theme };
    } catch {
      Chart.getChart(canvas)?.destroy();
      this.#parts.failed();
      return;
    }
    drawnCharts.add(this.#drawn);
    for (const old of drawnCharts) {
      if (drawnCharts.size <= CHART_CACHE_MAX || old.plot.isConnected) continue;
      drawnCharts.delete(old);
      old.chart.destroy();
      old.plot.#drawn = undefined;
      old.plot.replaceChildren();
    }
  }
}

function isInWindow(element: Element): boolean {
  const { top, bottom } = element.getBoundingClientRect();
  return bottom > 0 && top < innerHeight;
}
