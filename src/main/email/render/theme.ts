/** Mail programs read only inline styles, and lay out reliably only with tables. */

export const TEXT = '#17221e';
export const MUTED = '#5d6763';
export const RULE = '#dcdfdb';
export const LINK = '#0f5f84';
export const NEUTRAL_TINT = '#f4f4f1';
export const FONT = "-apple-system,'Segoe UI',Helvetica,Arial,sans-serif";
/** A paragraph. Boxes tighten this margin. */
export const P = 'margin:0 0 14px';

export interface Tone {
  tint: string;
  ink: string;
  border: string;
}

const TONES = {
  info: { tint: '#e2f1fa', ink: '#0f5f84', border: '#a9d0e6' },
  success: { tint: '#ddf6e4', ink: '#196537', border: '#a5d6b5' },
  warning: { tint: '#fef3d7', ink: '#7b4c07', border: '#f0cb7c' },
  danger: { tint: '#feebe9', ink: '#a32d26', border: '#efb5b0' },
} satisfies Record<string, Tone>;

export const toneOf = (word: string): Tone | undefined =>
  Object.entries(TONES).find(([name]) => name === word.toLowerCase())?.[1];

export const ALERTS = {
  NOTE: { label: 'Note', accent: TONES.info.ink, tint: TONES.info.tint },
  TIP: { label: 'Tip', accent: TONES.success.ink, tint: TONES.success.tint },
  IMPORTANT: { label: 'Important', accent: '#2f4693', tint: '#ebeffc' },
  WARNING: { label: 'Warning', accent: TONES.warning.ink, tint: TONES.warning.tint },
  CAUTION: { label: 'Caution', accent: TONES.danger.ink, tint: TONES.danger.tint },
};

/** One row of cells, which a screen reader does not announce as a table. */
export const layoutTable = (cells: string, style: string, width = '100%'): string =>
  `<table role="presentation"${width && ` width="${width}"`} cellpadding="0" cellspacing="0" border="0" style="${style}"><tr>${cells}</tr></table>`;
