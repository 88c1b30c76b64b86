/** In the units of a lesson's drawing: x to the right, y down, north up. Headings are degrees clockwise from up. */
export interface Point {
  x: number;
  y: number;
}

export interface Rectangle extends Point {
  w: number;
  h: number;
}
