/** What a room got done. */
export interface RoomOutcome {
  /** The figure that counts. */
  used: number;
  /** The words after it. */
  usedLabel: string;
  lines: { label: string; count: number }[];
}
