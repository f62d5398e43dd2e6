/** From places in the web's room to places on the screen. */

export interface WebCamera {
  /** In radians. */
  yaw: number;
  pitch: number;
  /** How far it stands from the middle. */
  dist: number;
  zoom: number;
}

export type WebProjection = "3d" | "flat";

export interface WebPoint {
  x: number;
  y: number;
  z: number;
}

export interface ProjectedPoint {
  x: number;
  y: number;
  depth: number;
  /** Pixels for each unit of the room, at this depth. */
  scale: number;
}

const NEAREST_DEPTH = 30;
const FLAT_SCALE = 0.8;

/** Null for what lies too close before the camera, or behind it. */
export function projectWebPoint(
  { x, y, z }: WebPoint,
  camera: WebCamera,
  projection: WebProjection,
  canvas: { width: number; height: number },
): ProjectedPoint | null {
  const { yaw, pitch, dist, zoom } = camera;
  const turnedX = x * Math.cos(yaw) + z * Math.sin(yaw);
  const turnedZ = -x * Math.sin(yaw) + z * Math.cos(yaw);
  const tiltedY = y * Math.cos(pitch) - turnedZ * Math.sin(pitch);
  const depth = dist - (y * Math.sin(pitch) + turnedZ * Math.cos(pitch));
  if (projection === "3d" && depth < NEAREST_DEPTH) return null;
  const scale = projection === "3d" ? (0.7 * canvas.height * zoom) / depth : FLAT_SCALE * zoom;
  return { x: canvas.width / 2 + turnedX * scale, y: canvas.height / 2 - tiltedY * scale, depth, scale };
}
