/**
 * How a slide looks, for the editor and the exports alike. One point of the model is one CSS pixel. The styles
 * suit React's `style` as they are, and go with the classes of `baseSlideCss()`.
 */
import { escapeHtml } from '../escapeHtml.ts';
import type {
  Presentation,
  Slide,
  SlideElement,
  SlideParagraph,
  SlideRun,
  SlideTheme,
} from './presentation.ts';

export type SlideStyle = Record<string, string>;

/** Of text that names no size. */
export const DEFAULT_FONT_SIZE = 16;
const LEVEL_INDENT = 16;

const declared = (style: Record<string, string | false | undefined>): SlideStyle =>
  Object.fromEntries(Object.entries(style).filter((entry): entry is [string, string] => Boolean(entry[1])));

/** It fills a `style` attribute. */
export const cssText = (style: SlideStyle): string =>
  Object.entries(style)
    .map(([name, value]) => `${name.replace(/[A-Z]/g, '-$&').toLowerCase()}: ${value}`)
    .join('; ');

const px = (length: number | undefined) => (length ? `${length}px` : undefined);

/** An imported deck names one font, which this machine may lack: a browser would then take one with serifs. */
const withFallback = (fonts: string) => (fonts.includes(',') ? fonts : `${fonts}, sans-serif`);

export const themeVariables = ({ palette, fontHeading, fontBody }: SlideTheme): SlideStyle => ({
  '--tavrin-primary': palette.primary,
  '--tavrin-secondary': palette.secondary,
  '--tavrin-bg': palette.background,
  '--tavrin-text': palette.text,
  '--tavrin-accent': palette.accent,
  '--tavrin-font-heading': withFallback(fontHeading),
  '--tavrin-font-body': withFallback(fontBody),
});

export const slideStyle = (
  slide: Slide,
  { width, height, theme }: Pick<Presentation, 'width' | 'height' | 'theme'>,
): SlideStyle => ({
  width: `${width}px`,
  height: `${height}px`,
  background: slide.background?.color || 'var(--tavrin-bg)',
  ...themeVariables(theme),
});

/** The corners of the shapes that are no box, as PowerPoint draws them. */
function cornersOf({ rect: { w, h }, content }: SlideElement): string | undefined {
  const shape = content.kind === 'shape' && content.shape;
  if (shape === 'triangle') return `${w / 2},0 ${w},${h} 0,${h}`;
  // A level or upright line has no area to be drawn in: its outline shows it.
  if (shape === 'line') return w >= 1 && h >= 1 ? `0,0 ${w},${h}` : undefined;
  if (shape !== 'arrow') return undefined;
  const neck = w - Math.min(w, h) / 2;
  const [top, bottom] = [h / 4, (3 * h) / 4];
  return `0,${top} ${neck},${top} ${neck},0 ${w},${h / 2} ${neck},${h} ${neck},${bottom} 0,${bottom}`;
}

/** A background, so that nothing inside the element is clipped. */
function paint(element: SlideElement) {
  const { fill, stroke, strokeWidth = 1 } = element.style;
  const corners = cornersOf(element);
  if (!corners) return { background: fill, outline: stroke && `${strokeWidth}px solid ${stroke}` };
  const polygon = `<polygon points="${corners}" fill="${escapeHtml(fill || 'none')}" stroke="${escapeHtml(stroke || 'none')}" stroke-width="${strokeWidth}"/>`;
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${element.rect.w} ${element.rect.h}" preserveAspectRatio="none">${polygon}</svg>`;
  return { background: `url("data:image/svg+xml,${encodeURIComponent(svg)}") 0 0 / 100% 100% no-repeat` };
}

export function elementStyle(element: SlideElement): SlideStyle {
  const { rect, rotation, style, content } = element;
  return declared({
    left: `${rect.x}px`,
    top: `${rect.y}px`,
    width: `${rect.w}px`,
    height: `${rect.h}px`,
    transform: Boolean(rotation) && `rotate(${rotation}deg)`,
    ...paint(element),
    padding: px(style.padding),
    '--tavrin-anchor': style.anchor && { middle: 'center', bottom: 'flex-end' }[style.anchor],
    borderRadius: content.kind === 'shape' && content.shape === 'ellipse' && '50%',
  });
}

export const textboxClass = ({ role }: SlideElement): string =>
  role ? `tavrin-textbox tavrin-role-${role}` : 'tavrin-textbox';

export const paragraphClass = ({ bullet }: SlideParagraph): string =>
  `tavrin-p${bullet === 'disc' ? ' tavrin-bullet' : bullet === 'number' ? ' tavrin-numbered' : ''}`;

export const paragraphStyle = ({ align, level = 0, bullet, runs }: SlideParagraph): SlideStyle =>
  declared({
    textAlign: align,
    // A margin takes the marker along.
    marginLeft: px(level * LEVEL_INDENT),
    // The marker and the spacing go by the size of the text.
    fontSize: runs.every((run) => run.fontSize) && px(runs[0]?.fontSize),
    // Each level counts for itself, and anew after a paragraph that is not numbered.
    counterSet: `level${level + 1} 0${bullet === 'number' ? '' : ` level${level} 0`}`,
    counterIncrement: bullet === 'number' && `level${level}`,
    '--tavrin-number': bullet === 'number' && `counter(level${level})`,
  });

export const runStyle = (run: SlideRun): SlideStyle =>
  declared({
    fontWeight: run.bold && '700',
    fontStyle: run.italic && 'italic',
    textDecoration: run.underline && 'underline',
    fontSize: px(run.fontSize),
    fontFamily: run.fontFamily && withFallback(run.fontFamily),
    color: run.color,
  });

/** What an element's text takes from the theme where its runs say nothing. */
export const textDefaults = ({ role }: SlideElement, { palette, fontHeading, fontBody }: SlideTheme) =>
  role === 'title'
    ? { fontFamily: fontHeading, color: palette.primary }
    : { fontFamily: fontBody, color: palette.text };

type Size = Pick<Presentation, 'width' | 'height'>;

/** "contain" shows the whole of it, "cover" fills the space. */
export const fitScale = (size: Size, space: Size, mode: 'contain' | 'cover' = 'contain'): number =>
  Math[mode === 'contain' ? 'min' : 'max'](space.width / size.width, space.height / size.height);

export const baseSlideCss = (): string => `
.tavrin-slide { position: relative; overflow: hidden; box-sizing: border-box; font-family: var(--tavrin-font-body); font-size: ${DEFAULT_FONT_SIZE}px; color: var(--tavrin-text); }
.tavrin-element { position: absolute; box-sizing: border-box; }
.tavrin-textbox { width: 100%; height: 100%; display: flex; flex-direction: column; justify-content: var(--tavrin-anchor, flex-start); }
.tavrin-textbox.tavrin-role-title { font-family: var(--tavrin-font-heading); color: var(--tavrin-primary); }
.tavrin-textbox.tavrin-role-subtitle { font-family: var(--tavrin-font-body); opacity: 0.85; }
.tavrin-p { flex: none; min-height: 1.3em; margin: 0 0 0.25em 0; line-height: 1.3; white-space: pre-wrap; overflow-wrap: break-word; }
.tavrin-p.tavrin-bullet { padding-left: 1.25em; position: relative; }
.tavrin-p.tavrin-bullet .tavrin-bullet-marker { position: absolute; left: 0.25em; color: var(--tavrin-accent); }
.tavrin-p.tavrin-numbered { padding-left: 1.5em; position: relative; }
.tavrin-p.tavrin-numbered::before { content: var(--tavrin-number) '.'; position: absolute; left: 0; color: var(--tavrin-accent); }
.tavrin-p a { color: var(--tavrin-accent); text-decoration: underline; }
.tavrin-image { width: 100%; height: 100%; object-fit: contain; display: block; }
`;
