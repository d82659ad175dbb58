/** Sizes are in points here. Word counts text in half-points, and spacing and indents in twentieths of a point. */
export const BODY_FONT = 'Calibri';
export const MONO_FONT = 'Consolas';
export const BODY_SIZE_PT = 11;

/** They go by heading level, from 1 to 6. */
export const HEADING_SIZES = [20, 16, 14, 12, 11, 11];
export const PROPOSAL_HEADING_SIZES = [16, 13, 12, 11, 11, 11];

/** 1.15 lines. Without the rule some readers take it for a fixed height, and cut pictures down to it. */
export const LINE_SPACING = { line: 276, lineRule: 'auto' } as const;
export const HALF_INCH = 720;

export const halfPoints = (points: number): number => points * 2;

export const headingSize = (level: number, proposalLayout: boolean): number =>
  (proposalLayout ? PROPOSAL_HEADING_SIZES : HEADING_SIZES)[level - 1] ?? BODY_SIZE_PT;
