/** Nodes push each other away, edges pull their ends together, and everything is drawn a little to the middle. */

export interface ForceNode {
  x: number;
  y: number;
  z: number;
  vx: number;
  vy: number;
  vz: number;
  /** It never moves. */
  fixed: boolean;
}

export interface ForceEdge {
  source: string;
  target: string;
}

export interface ForceParameters {
  /** Repulsion. */
  kRep: number;
  /** Stiffness of the edges, and the length at which they rest. */
  kSpring: number;
  springLen: number;
  /** Pull towards the middle. */
  center: number;
  /** The part of the speed that is kept after each step. */
  damping: number;
}

export const WEB_FORCES: ForceParameters = {
  kRep: 900,
  kSpring: 0.012,
  springLen: 60,
  center: 0.006,
  damping: 0.82,
};

/** No node leaves the cube of this half length. */
const BOUND = 380;
/** Nodes that meet would push each other out of the world. */
const LEAST_SQUARE = 900;

export function stepWebForces(
  nodes: ReadonlyMap<string, ForceNode>,
  ids: readonly string[],
  edges: readonly ForceEdge[],
  { kRep, kSpring, springLen, center, damping }: ForceParameters,
): void {
  const moved = ids.flatMap((id) => nodes.get(id) ?? []);
  for (let index = 0; index < moved.length; index += 1) {
    const one = moved[index]!;
    for (let next = index + 1; next < moved.length; next += 1) {
      const other = moved[next]!;
      const x = other.x - one.x;
      const y = other.y - one.y;
      const z = other.z - one.z;
      const square = Math.max(LEAST_SQUARE, x * x + y * y + z * z);
      const push = kRep / square / Math.sqrt(square);
      if (!one.fixed) {
        one.vx -= x * push;
        one.vy -= y * push;
        one.vz -= z * push;
      }
      if (!other.fixed) {
        other.vx += x * push;
        other.vy += y * push;
        other.vz += z * push;
      }
    }
  }

  for (const edge of edges) {
    const [source, target] = [nodes.get(edge.source), nodes.get(edge.target)];
    if (!source || !target) continue;
    const [x, y, z] = [target.x - source.x, target.y - source.y, target.z - source.z];
    const length = Math.max(1, Math.sqrt(x * x + y * y + z * z));
    const pull = (kSpring * (length - springLen)) / length;
    if (!source.fixed) {
      source.vx += x * pull;
      source.vy += y * pull;
      source.vz += z * pull;
    }
    if (!target.fixed) {
      target.vx -= x * pull;
      target.vy -= y * pull;
      target.vz -= z * pull;
    }
  }

  for (const node of moved) {
    if (node.fixed) {
      node.vx = node.vy = node.vz = 0;
      continue;
    }
    node.vx -= node.x * center;
    node.vy -= node.y * center;
    node.vz -= node.z * center;
    node.x = within(node.x + node.vx);
    node.y = within(node.y + node.vy);
    node.z = within(node.z + node.vz);
    node.vx *= damping;
    node.vy *= damping;
    node.vz *= damping;
  }
}

const within = (place: number) => Math.max(-BOUND, Math.min(BOUND, place));

/** Where a node begins: on a ball, each by itself, and the same at every visit. */
export function firstPlace(index: number, count: number): ForceNode {
  const height = 1 - (2 * (index + 0.5)) / count;
  const round = Math.sqrt(1 - height * height);
  const angle = index * Math.PI * (3 - Math.sqrt(5));
  const radius = 60 + 12 * Math.cbrt(count);
  return {
    x: Math.cos(angle) * round * radius,
    y: height * radius,
    z: Math.sin(angle) * round * radius,
    vx: 0,
    vy: 0,
    vz: 0,
    fixed: false,
  };
}
