import type { ProjectedPoint } from "./web-camera.ts";
import { typeNameOf, type WebEdge, type WebNode } from "./web-content.ts";
import type { NameBox } from "./web-names.ts";

export interface PaintedNode {
  node: WebNode;
  /** Null for what the camera does not see. */
  at: ProjectedPoint | null;
  radius: number;
  opacity: number;
}

export interface PaintedEdge {
  edge: WebEdge;
  from: ProjectedPoint;
  to: ProjectedPoint;
  opacity: number;
}

export interface PaintedName {
  of: PaintedNode;
  box: NameBox;
  /** Whether the name has the entry's type under it. */
  isTyped: boolean;
  /** It may lie over something else, and then brings its own ground. */
  isWanted: boolean;
}

export interface WebPicture {
  edges: readonly PaintedEdge[];
  /** The farthest first. */
  nodes: readonly PaintedNode[];
  names: readonly PaintedName[];
  selectedId: string | null;
}

/** Lines of about the same strength are drawn in one go. */
const SHADES = 12;
/** Of a name, in pixels. */
const STANDARD_SIZE = 12;
/** In sizes of a name. */
const [LINE_HEIGHT, TYPE_SIZE] = [1.25, 0.85];

/** Puts one picture of a web on a canvas, in the theme's colours. */
export class WebPainter {
  private readonly canvas: HTMLCanvasElement;
  private readonly pen: CanvasRenderingContext2D | null;
  private readonly themes: MutationObserver;
  private colours = new Map<string, string>();
  private readonly widths = new Map<string, number>();
  private font: { family: string; size: number } | null = null;

  constructor(canvas: HTMLCanvasElement, onNewColours: () => void) {
    this.canvas = canvas;
    this.pen = canvas.getContext("2d");
    this.themes = new MutationObserver(() => {
      this.colours.clear();
      this.widths.clear();
      this.font = null;
      onNewColours();
    });
    this.themes.observe(document.documentElement, { attributes: true });
  }

  stop(): void {
    this.themes.disconnect();
  }

  paint(picture: WebPicture): void {
    const { canvas, pen } = this;
    if (!pen) return;
    const density = devicePixelRatio;
    const width = Math.round(canvas.clientWidth * density);
    const height = Math.round(canvas.clientHeight * density);
    // Setting a size takes time and wipes the canvas, also when it is the same.
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
    pen.setTransform(density, 0, 0, density, 0, 0);
    pen.clearRect(0, 0, canvas.clientWidth, canvas.clientHeight);
    this.paintEdges(pen, picture.edges);
    for (const one of picture.nodes) this.paintNode(pen, one, picture.selectedId);
    this.paintNames(pen, picture.names);
    pen.globalAlpha = 1;
  }

  /** 1 at the standard size of text. */
  get textScale(): number {
    return this.fontOfNames().size / STANDARD_SIZE;
  }

  /** The room that a name takes, in the font and the size of text of the moment. */
  sizeOfName(node: WebNode, { isTyped }: { isTyped: boolean }): { width: number; height: number } {
    const line = this.fontOfNames().size * LINE_HEIGHT;
    const width = this.widthOf(node.name);
    if (!isTyped) return { width, height: line };
    return {
      width: Math.max(width, this.widthOf(typeNameOf(node)) * TYPE_SIZE),
      height: line * (1 + TYPE_SIZE),
    };
  }

  private widthOf(text: string): number {
    let width = this.widths.get(text);
    if (width === undefined) {
      const { family, size } = this.fontOfNames();
      if (this.pen) this.pen.font = `500 ${size}px ${family}`;
      width = this.pen?.measureText(text).width ?? 0;
      this.widths.set(text, width);
    }
    return width;
  }

  private fontOfNames(): { family: string; size: number } {
    if (this.font) return this.font;
    const { fontFamily, fontSize } = getComputedStyle(this.canvas);
    return (this.font = { family: fontFamily, size: Number.parseFloat(fontSize) || STANDARD_SIZE });
  }

  private paintEdges(pen: CanvasRenderingContext2D, edges: readonly PaintedEdge[]): void {
    const strokes = new Map<string, PaintedEdge[]>();
    for (const one of edges) {
      const { stroke, strokeWidth, strokeDasharray } = one.edge;
      const key = `${stroke} ${strokeWidth} ${strokeDasharray} ${Math.round(one.opacity * SHADES)}`;
      const alike = strokes.get(key);
      if (alike) alike.push(one);
      else strokes.set(key, [one]);
    }
    for (const alike of strokes.values()) {
      const [{ edge, opacity }] = alike as [PaintedEdge];
      pen.globalAlpha = Math.round(opacity * SHADES) / SHADES;
      pen.strokeStyle = this.colour(edge.stroke);
      pen.lineWidth = edge.strokeWidth;
      pen.setLineDash(edge.strokeDasharray?.split(" ").map(Number) ?? []);
      pen.beginPath();
      for (const { from, to } of alike) {
        pen.moveTo(from.x, from.y);
        pen.lineTo(to.x, to.y);
      }
      pen.stroke();
    }
    pen.setLineDash([]);
  }

  private paintNode(pen: CanvasRenderingContext2D, one: PaintedNode, selectedId: string | null): void {
    const { node, at, radius, opacity } = one;
    if (!at) return;
    const circle = (around: number) => {
      pen.beginPath();
      pen.arc(at.x, at.y, around, 0, 2 * Math.PI);
    };
    pen.globalAlpha = 0.6 * opacity;
    pen.fillStyle = this.colour("rgba(var(--scrim-rgb), 0.5)");
    pen.beginPath();
    pen.ellipse(at.x, at.y + radius + 4, 0.75 * radius, 0.18 * radius, 0, 0, 2 * Math.PI);
    pen.fill();

    // The ground under it first: no line shows through a far node.
    pen.globalAlpha = 1;
    pen.fillStyle = this.colour("var(--canvas-bg)");
    circle(radius + 1.5);
    pen.fill();
    pen.globalAlpha = opacity;
    pen.fillStyle = this.colour("var(--type)", node.entryType);
    circle(radius);
    pen.fill();
    if (node.isFocusAnchor || node.id === selectedId) {
      pen.strokeStyle = this.colour("var(--accent)");
      pen.lineWidth = 2;
      circle(node.isFocusAnchor ? radius + 6 : radius + 3);
      pen.stroke();
    }
  }

  /** Last, so that no node covers them. */
  private paintNames(pen: CanvasRenderingContext2D, names: readonly PaintedName[]): void {
    const { family, size } = this.fontOfNames();
    const line = size * LINE_HEIGHT;
    pen.textAlign = "center";
    pen.textBaseline = "middle";
    pen.lineJoin = "round";
    pen.lineWidth = 3;
    pen.strokeStyle = this.colour("var(--canvas-bg)");
    const write = (text: string, x: number, y: number, colour: string) => {
      pen.strokeText(text, x, y);
      pen.fillStyle = this.colour(colour);
      pen.fillText(text, x, y);
    };
    for (const {
      of: { node, opacity },
      box,
      isTyped,
      isWanted,
    } of names) {
      const middle = box.left + box.width / 2;
      pen.globalAlpha = isWanted ? 1 : Math.min(1, opacity + 0.15);
      pen.fillStyle = this.colour("var(--canvas-bg)");
      if (isWanted) pen.fillRect(box.left - 2, box.top, box.width + 4, box.height);
      pen.font = `500 ${size}px ${family}`;
      write(node.name, middle, box.top + line / 2, "var(--fg-1)");
      if (!isTyped) continue;
      pen.font = `${size * TYPE_SIZE}px ${family}`;
      write(typeNameOf(node), middle, box.top + line * (1 + TYPE_SIZE / 2), "var(--fg-3)");
    }
  }

  /** What a style value is in the theme of the moment; `--type` is the colour of an entry type. */
  private colour(value: string, entryType = ""): string {
    const key = `${entryType} ${value}`;
    let colour = this.colours.get(key);
    if (colour === undefined) {
      const probe = document.createElement("i");
      probe.dataset["entryType"] = entryType;
      probe.style.color = value;
      this.canvas.parentElement?.append(probe);
      colour = getComputedStyle(probe).color;
      probe.remove();
      this.colours.set(key, colour);
    }
    return colour;
  }
}
