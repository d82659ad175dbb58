import type { SlideLayout, SlideRect } from './presentation.ts';

export const DEFAULT_SLIDE_WIDTH = 960;
export const DEFAULT_SLIDE_HEIGHT = 540;

const MARGIN_X = 60;
const TITLE_Y = 36;
const TITLE_H = 64;
const BODY_Y = 116;
const BODY_H = 388;
const GAP = 24;
const SUBTITLE_H = 44;
const CONTENT_W = DEFAULT_SLIDE_WIDTH - 2 * MARGIN_X;
const COLUMN_W = (CONTENT_W - GAP) / 2;

const band = (y: number, h: number): SlideRect => ({ x: MARGIN_X, y, w: CONTENT_W, h });

export const RECTS = {
  title: band(TITLE_Y, TITLE_H),
  subtitle: band(TITLE_Y + TITLE_H, SUBTITLE_H),
  body: band(BODY_Y, BODY_H),
  coverTitle: band(200, 80),
  coverSubtitle: band(296, SUBTITLE_H),
  leftColumn: { x: MARGIN_X, y: BODY_Y, w: COLUMN_W, h: BODY_H },
  rightColumn: { x: MARGIN_X + COLUMN_W + GAP, y: BODY_Y, w: COLUMN_W, h: BODY_H },
  fullImage: { x: 0, y: 0, w: DEFAULT_SLIDE_WIDTH, h: DEFAULT_SLIDE_HEIGHT },
  overlayTitle: band(DEFAULT_SLIDE_HEIGHT - 100, 60),
} satisfies Record<string, SlideRect>;

export const BUILTIN_LAYOUTS: SlideLayout[] = [
  {
    id: 'title-slide',
    name: 'Title Slide',
    placeholders: [
      { role: 'title', rect: RECTS.coverTitle, defaultFontSize: 44 },
      { role: 'subtitle', rect: RECTS.coverSubtitle, defaultFontSize: 24 },
    ],
  },
  {
    id: 'title-content',
    name: 'Title and Content',
    placeholders: [
      { role: 'title', rect: RECTS.title, defaultFontSize: 32 },
      { role: 'body', rect: RECTS.body, defaultFontSize: 20 },
    ],
  },
  {
    id: 'two-column',
    name: 'Two Column',
    placeholders: [
      { role: 'title', rect: RECTS.title, defaultFontSize: 32 },
      { role: 'body', rect: RECTS.leftColumn, defaultFontSize: 18 },
      { role: 'body', rect: RECTS.rightColumn, defaultFontSize: 18 },
    ],
  },
  {
    id: 'section-header',
    name: 'Section Header',
    placeholders: [
      { role: 'title', rect: band(220, 100), defaultFontSize: 54 },
      { role: 'decoration', rect: { x: MARGIN_X, y: 334, w: 120, h: 4 } },
    ],
  },
  {
    id: 'image-full',
    name: 'Full Image',
    placeholders: [
      { role: 'image', rect: RECTS.fullImage },
      { role: 'title', rect: RECTS.overlayTitle, defaultFontSize: 32 },
    ],
  },
  { id: 'blank', name: 'Blank', placeholders: [] },
];
