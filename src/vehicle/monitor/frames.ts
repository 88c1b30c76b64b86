/** One frame heard on the car's CAN bus. */
export interface CanFrame {
  /** 11-bit or 29-bit identifier. */
  id: number;
  /** 0 to 8 byte values. */
  data: number[];
  /** When the text that carried the frame arrived. */
  rxUs: number;
}

/** One stretch of listening to the bus between two commands. */
export interface CanWindow {
  startUs: number;
  /** When the stop was sent, or the text holding the prompt came if the monitor ended by itself. */
  endUs: number;
  /** Frames of the wanted ids. */
  frames: number;
  endedItself: boolean;
  /** Lines that reported the adapter's buffer full. */
  bufferFull: number;
  /** Characters of monitor text, the stop's answer included. */
  bytes: number;
  /** Frames of ids nobody wants. */
  other: number;
  /** From the stop to its prompt; null when the monitor ended by itself or never gave one. */
  stopMs: number | null;
  /** The first stop got no prompt. */
  stopRetried: boolean;
  /** How the receive filter was opened; "open": it had not been pinned. */
  reopen: 'open' | 'bare' | 'wildcard' | 'setup';
}

export interface CanShadowStatus {
  state: 'waiting' | 'listening' | 'failed';
  /** Wanted frames and windows since the shadow was made. */
  frames: number;
  windows: number;
  /** Frames of ids nobody wants. */
  garbled: number;
  failure: string | null;
}
