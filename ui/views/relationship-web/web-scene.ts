/**
 * The web as it stands at one moment: where its nodes are, what the camera sees of them, and what is under the pointer.
 * It draws itself whenever something moved, and rests otherwise.
 */

import { wantsStillness } from "../../widgets/wants-stillness.ts";
import { projectWebPoint, type ProjectedPoint, type WebCamera, type WebProjection } from "./web-camera.ts";
import { neighboursOf, type WebEdge, type WebNode } from "./web-content.ts";
import { placeNames } from "./web-names.ts";
import { WebPainter, type PaintedName, type PaintedNode } from "./web-painter.ts";
import { firstPlace, stepWebForces, WEB_FORCES, type ForceNode } from "./web-forces.ts";

/** How a web was left. */
export interface WebMemory {
  places: ReadonlyMap<string, ForceNode>;
  camera: WebCamera;
  pan: { x: number; y: number };
  isOwnView: boolean;
}

interface SceneNode extends PaintedNode {
  place: ForceNode;
  /** Before the camera has its say. */
  baseRadius: number;
  /** 0 for the node with the most neighbours. */
  rank: number;
}

interface SceneEdge {
  edge: WebEdge;
  source: SceneNode;
  target: SceneNode;
}

const FIRST_CAMERA: WebCamera = { yaw: 0.5, pitch: -0.25, dist: 1100, zoom: 1 };
const [FARTHEST, NEAREST] = [0.15, 12];
const STEPS_TO_REST = 320;
/** Of the 16 milliseconds of a frame, those in which the nodes find their places. */
const FORCE_MS = 5;
/** The same where nothing is drawn before they have found them. */
const STILL_FORCE_MS = 12;
/** A few entries are not blown up to fill the canvas. */
const MOST_FITTED = 5;
/** Its width, and half a name. */
const INSPECTOR_ROOM = 380;
const HIT_RADIUS = 12;
const MOST_NAMES = 60;
const MARGIN = { top: 40, right: 60, bottom: 70 };

export class WebScene {
  private readonly surface: HTMLCanvasElement;
  private readonly painter: WebPainter;
  private nodes: SceneNode[] = [];
  private byId = new Map<string, SceneNode>();
  private edges: SceneEdge[] = [];
  /** As the forces take them. */
  private ids: readonly string[] = [];
  private joined: readonly WebEdge[] = [];
  private places = new Map<string, ForceNode>();
  private neighbours = new Map<string, Set<string>>();
  private forces = WEB_FORCES;
  private projection: WebProjection = "3d";
  private camera = FIRST_CAMERA;
  private pan = { x: 0, y: 0 };
  /** Until the person moves the web, all of it stays in sight. */
  private isOwnView = false;
  private selectedId: string | null = null;
  private stepsLeft = 0;
  /** The nodes whose names are written. */
  private named: ReadonlySet<PaintedNode> = new Set();
  private pointedId: string | null = null;
  private frame = 0;

  constructor(surface: HTMLCanvasElement, memory: WebMemory | undefined) {
    this.surface = surface;
    this.painter = new WebPainter(surface, () => this.request());
    if (!memory) return;
    this.places = new Map(memory.places);
    this.camera = memory.camera;
    this.pan = memory.pan;
    this.isOwnView = memory.isOwnView;
  }

  get memory(): WebMemory {
    const { places, camera, pan, isOwnView } = this;
    return { places, camera, pan, isOwnView };
  }

  show(nodes: readonly WebNode[], edges: readonly WebEdge[]): void {
    this.neighbours = neighboursOf(edges);
    const degree = (id: string) => this.neighbours.get(id)?.size ?? 0;
    const ranks = new Map(
      nodes.toSorted((a, b) => degree(b.id) - degree(a.id)).map(({ id }, rank) => [id, rank] as const),
    );
    const crowding = Math.max(0.6, Math.min(1, Math.sqrt(90 / nodes.length)));
    let isNew = false;
    this.nodes = nodes.map((node, index) => {
      let place = this.places.get(node.id);
      if (!place) {
        this.places.set(node.id, (place = firstPlace(index, nodes.length)));
        isNew = true;
      }
      return {
        node,
        place,
        baseRadius: (5 + Math.min(11, 1.7 * Math.sqrt(degree(node.id)))) * crowding,
        rank: ranks.get(node.id) ?? nodes.length,
        at: null,
        radius: 0,
        opacity: 1,
      };
    });
    this.byId = new Map(this.nodes.map((one) => [one.node.id, one]));
    this.edges = edges.flatMap((edge) => {
      const [source, target] = [this.byId.get(edge.source), this.byId.get(edge.target)];
      return source && target ? [{ edge, source, target }] : [];
    });
    this.ids = nodes.map(({ id }) => id);
    this.joined = edges;
    // An entry that everything links to is pulled by all of its edges at once, and must not be flung about.
    const most = Math.max(1, ...[...this.neighbours.values()].map(({ size }) => size));
    this.forces = { ...WEB_FORCES, kSpring: Math.min(WEB_FORCES.kSpring, 0.5 / most) };
    this.settle(isNew ? STEPS_TO_REST : STEPS_TO_REST / 4);
  }

  setProjection(projection: WebProjection): void {
    if (this.projection === projection) return;
    this.projection = projection;
    if (projection === "3d") {
      // Out of the plane again, each by itself.
      for (const [index, { place }] of this.nodes.entries()) {
        place.z += firstPlace(index, this.nodes.length).z * 0.5;
      }
    }
    this.settle(STEPS_TO_REST / 2);
  }

  select(id: string | null): void {
    this.selectedId = id;
    this.request();
  }

  dragBy(x: number, y: number, isTurning: boolean): void {
    this.isOwnView = true;
    if (isTurning && this.projection === "3d") this.turn(x * 0.006, -y * 0.006);
    else this.pan = { x: this.pan.x + x, y: this.pan.y + y };
    this.request();
  }

  turn(yaw: number, pitch: number): void {
    const { camera } = this;
    const steepest = Math.PI / 2;
    this.camera = {
      ...camera,
      yaw: camera.yaw + yaw,
      pitch: Math.max(-steepest, Math.min(steepest, camera.pitch + pitch)),
    };
    this.request();
  }

  /** Around a place of the surface, or its middle. */
  zoomBy(factor: number, x = this.surface.clientWidth / 2, y = this.surface.clientHeight / 2): void {
    this.isOwnView = true;
    const { camera, pan } = this;
    const zoom = Math.max(FARTHEST, Math.min(NEAREST, camera.zoom * factor));
    const share = zoom / camera.zoom;
    const from = { x: x - this.surface.clientWidth / 2, y: y - this.surface.clientHeight / 2 };
    this.pan = { x: from.x - (from.x - pan.x) * share, y: from.y - (from.y - pan.y) * share };
    this.camera = { ...camera, zoom };
    this.request();
  }

  fit(): void {
    this.isOwnView = false;
    this.request();
  }

  /** The node that lies closest in a direction, as the arrow keys mean it; the one with the most neighbours at first. */
  nodeTowards(x: number, y: number): string | undefined {
    const from = this.selectedId === null ? undefined : this.byId.get(this.selectedId)?.at;
    if (!from) return this.nodes.find(({ rank }) => rank === 0)?.node.id;
    let best: { id: string; cost: number } | undefined;
    for (const { node, at } of this.nodes) {
      if (!at || node.id === this.selectedId) continue;
      const along = (at.x - from.x) * x + (at.y - from.y) * y;
      const aside = Math.abs((at.x - from.x) * y) + Math.abs((at.y - from.y) * x);
      if (along <= 0 || aside > along * 1.2) continue;
      const cost = along + aside * 2;
      if (!best || cost < best.cost) best = { id: node.id, cost };
    }
    return best?.id;
  }

  /** What lies under a place of the surface; of several the nearest. */
  nodeAt(x: number, y: number): string | null {
    let found: SceneNode | undefined;
    for (const one of this.nodes) {
      const { at, radius } = one;
      if (!at || Math.hypot(at.x - x, at.y - y) > Math.max(HIT_RADIUS, radius + 4)) continue;
      if (!found?.at || at.depth < found.at.depth) found = one;
    }
    return found?.node.id ?? null;
  }

  /** Moves the web when the node lies outside the surface, or under the inspector. */
  reveal(id: string): void {
    const at = this.byId.get(id)?.at;
    if (!at) return;
    const right = this.surface.clientWidth - INSPECTOR_ROOM;
    const bottom = this.surface.clientHeight - 50;
    const aside = (place: number, from: number, to: number) =>
      place < from ? from - place : place > to ? to - place : 0;
    const [x, y] = [aside(at.x, this.leftMargin, right), aside(at.y, 40, bottom)];
    if (x !== 0 || y !== 0) this.dragBy(x, y, false);
  }

  request(): void {
    this.frame ||= requestAnimationFrame(() => {
      this.frame = 0;
      this.draw();
    });
  }

  /** The node under the pointer always shows its name. */
  pointAt(id: string | null): void {
    if (id === this.pointedId) return;
    this.pointedId = id;
    this.request();
  }

  stop(): void {
    cancelAnimationFrame(this.frame);
    this.frame = 0;
    this.painter.stop();
  }

  private settle(steps: number): void {
    this.stepsLeft = Math.max(this.stepsLeft, Math.round(steps));
    this.request();
  }

  private step(): void {
    const isFlat = this.projection === "flat";
    // In a plane there is less room to give way.
    const crowd = isFlat ? Math.max(0.2, Math.min(1, 120 / this.ids.length)) : 1;
    const { kRep } = this.forces;
    stepWebForces(this.places, this.ids, this.joined, { ...this.forces, kRep: kRep * crowd });
    if (isFlat) for (const { place } of this.nodes) place.z *= 0.85;
    this.stepsLeft -= 1;
  }

  private draw(): void {
    const isStill = wantsStillness();
    const pauseAt = performance.now() + (isStill ? STILL_FORCE_MS : FORCE_MS);
    while (this.stepsLeft > 0 && performance.now() < pauseAt) this.step();
    if (isStill && this.stepsLeft > 0) return this.request();
    const canvas = { width: this.surface.clientWidth, height: this.surface.clientHeight };
    if (canvas.width === 0) return;
    if (!this.isOwnView) this.showAll(canvas);
    const camera = this.shownCamera;
    for (const one of this.nodes) {
      const at = projectWebPoint(one.place, camera, this.projection, canvas);
      one.at = at && { ...at, x: at.x + this.pan.x, y: at.y + this.pan.y };
      if (!at) continue;
      // The same in both projections for a node in the middle.
      const size = Math.sqrt(camera.zoom * (this.projection === "3d" ? camera.dist / at.depth : 1));
      one.radius = one.baseRadius * Math.max(0.6, Math.min(1.5, size));
      one.opacity = this.nearness(at) * (this.isApart(one.node.id) ? 0.25 : 1);
    }
    const names = this.chooseNames();
    this.named = new Set(names.map((name) => name.of));
    this.painter.paint({
      edges: this.edges.flatMap(({ edge, source, target }) =>
        source.at && target.at
          ? [{ edge, from: source.at, to: target.at, opacity: this.edgeOpacity(edge, source.at, target.at) }]
          : [],
      ),
      // Nearer nodes are painted over farther ones.
      nodes: this.nodes
        .filter(({ at }) => at !== null)
        .toSorted((a, b) => (b.at?.depth ?? 0) - (a.at?.depth ?? 0)),
      names,
      selectedId: this.selectedId,
    });
    if (this.stepsLeft > 0) this.request();
  }

  /** The panel stands there, which grows with the size of text. */
  private get leftMargin(): number {
    return 28 + 248 * this.painter.textScale;
  }

  private get shownCamera(): WebCamera {
    return this.projection === "flat" ? { ...this.camera, yaw: 0, pitch: 0 } : this.camera;
  }

  private showAll(canvas: { width: number; height: number }): void {
    const camera = { ...this.shownCamera, zoom: 1 };
    let [left, right, top, bottom] = [Infinity, -Infinity, Infinity, -Infinity];
    for (const { place } of this.nodes) {
      const at = projectWebPoint(place, camera, this.projection, canvas);
      if (!at) continue;
      [left, right] = [Math.min(left, at.x), Math.max(right, at.x)];
      [top, bottom] = [Math.min(top, at.y), Math.max(bottom, at.y)];
    }
    if (left > right) return;
    const room = {
      width: Math.max(100, canvas.width - this.leftMargin - MARGIN.right),
      height: Math.max(100, canvas.height - MARGIN.top - MARGIN.bottom),
    };
    const zoom = Math.min(
      MOST_FITTED,
      room.width / Math.max(1, right - left),
      room.height / Math.max(1, bottom - top),
    );
    this.camera = { ...this.camera, zoom };
    this.pan = {
      x: this.leftMargin + room.width / 2 - canvas.width / 2 - ((left + right) / 2 - canvas.width / 2) * zoom,
      y: MARGIN.top + room.height / 2 - canvas.height / 2 - ((top + bottom) / 2 - canvas.height / 2) * zoom,
    };
  }

  /** 1 for the nearest, falling with the depth. */
  private nearness({ depth }: ProjectedPoint): number {
    if (this.projection === "flat") return 1;
    return Math.max(0.35, Math.min(1, 1 - (depth - this.camera.dist + 250) / 800));
  }

  private isApart(id: string): boolean {
    const { selectedId } = this;
    return selectedId !== null && id !== selectedId && !this.neighbours.get(selectedId)?.has(id);
  }

  /** As many names as can be read: those that stood there already, then the best connected and nearest. */
  private chooseNames(): PaintedName[] {
    const { width, height } = { width: this.surface.clientWidth, height: this.surface.clientHeight };
    const inSight = this.nodes.flatMap((of) => {
      const { at, radius } = of;
      return at && at.x >= 0 && at.y >= 0 && at.x <= width && at.y <= height
        ? { of, at, dot: { x: at.x, y: at.y, radius } }
        : [];
    });
    const isSmall = this.nodes.length <= 30;
    const wishes = inSight
      .flatMap(({ of, at, dot }) => {
        const { node, rank } = of;
        const isChosen = node.id === this.selectedId || Boolean(node.isFocusAnchor);
        if (this.isApart(node.id) && !isChosen) return [];
        const worth = (isChosen ? 10 : 0) + (this.named.has(of) ? 0.5 : 0) + this.nearness(at) - rank / 500;
        return { of, dot, worth, isWanted: isChosen, isTyped: isSmall || isChosen };
      })
      .toSorted((a, b) => b.worth - a.worth)
      .slice(0, MOST_NAMES * 3);
    // Last, so that pointing moves no other name.
    const pointed = inSight.find(({ of }) => of.node.id === this.pointedId);
    const all = [...wishes, ...(pointed ? [{ ...pointed, isWanted: true, isTyped: isSmall }] : [])];
    // No name runs under the panel, unless dots stand in that strip too.
    const left = inSight.every(({ at }) => at.x >= this.leftMargin - 1) ? this.leftMargin - 14 : 0;
    const boxes = placeNames(
      all.map((wish) => ({ ...wish, ...this.painter.sizeOfName(wish.of.node, wish) })),
      inSight.map(({ dot }) => dot),
      { most: MOST_NAMES, room: { left, top: 0, width: width - left, height } },
    );
    const written = new Set<PaintedNode>();
    return all.flatMap(({ of, isTyped, isWanted }, index) => {
      const box = boxes[index];
      return box && !written.has(of) && written.add(of) ? { of, box, isTyped, isWanted } : [];
    });
  }

  private edgeOpacity({ source, target }: WebEdge, from: ProjectedPoint, to: ProjectedPoint): number {
    const { selectedId } = this;
    const touches = source === selectedId || target === selectedId;
    const strength = selectedId === null ? 0.5 : touches ? 0.95 : 0.08;
    return (strength * (this.nearness(from) + this.nearness(to))) / 2;
  }
}
