import { useLayoutEffect, useRef, useState, type CSSProperties, type RefObject } from 'react';
import { splitDictationPreview, type DictationWrite } from './DictationWriter.ts';

interface DictationOverlayProps {
  textareaRef: RefObject<HTMLTextAreaElement | null>;
  value: string;
  /** What dictation has written last. */
  preview: DictationWrite | null;
}

/** All that decides where the words of a text box stand. */
const MIRRORED = [
  'boxSizing',
  'borderTopWidth',
  'borderRightWidth',
  'borderBottomWidth',
  'borderLeftWidth',
  'paddingTop',
  'paddingRight',
  'paddingBottom',
  'paddingLeft',
  'fontFamily',
  'fontSize',
  'fontWeight',
  'fontStyle',
  'fontVariantNumeric',
  'lineHeight',
  'letterSpacing',
  'wordSpacing',
  'tabSize',
  'textAlign',
  'textIndent',
  'textTransform',
] as const satisfies (keyof CSSProperties & keyof CSSStyleDeclaration)[];

function mirror(box: HTMLTextAreaElement, color: string): CSSProperties {
  const style = getComputedStyle(box);
  const widthOf = (length: string) => Number.parseFloat(length) || 0;
  const borders = widthOf(style.borderLeftWidth) + widthOf(style.borderRightWidth);
  const scrollBar = Math.max(0, box.offsetWidth - box.clientWidth - borders);
  return {
    ...Object.fromEntries(MIRRORED.map((name) => [name, style[name]])),
    // Lines must wrap where they do beside the box's scroll bar.
    paddingRight: widthOf(style.paddingRight) + scrollBar,
    left: box.offsetLeft,
    top: box.offsetTop,
    width: box.offsetWidth,
    height: box.offsetHeight,
    color,
  };
}

/** Shows the dictated words that may still change in a paler ink, over the box that they stand in. */
export function DictationOverlay({ textareaRef, value, preview }: DictationOverlayProps) {
  const split = splitDictationPreview(value, preview);
  const isActive = split !== null;
  const overlay = useRef<HTMLDivElement>(null);
  const [style, setStyle] = useState<CSSProperties>();

  useLayoutEffect(() => {
    const box = textareaRef.current;
    if (!isActive || !box) return undefined;
    const { color } = getComputedStyle(box);
    const own = { color: box.style.color, caretColor: box.style.caretColor };
    const measure = () => setStyle(mirror(box, color));
    const follow = () => overlay.current?.scrollTo(0, box.scrollTop);
    measure();
    // The words show through the overlay, the caret still from the box.
    Object.assign(box.style, { color: 'transparent', caretColor: color });
    const observer = new ResizeObserver(measure);
    observer.observe(box);
    box.addEventListener('scroll', follow);
    return () => {
      observer.disconnect();
      box.removeEventListener('scroll', follow);
      Object.assign(box.style, own);
    };
  }, [isActive, textareaRef]);

  useLayoutEffect(() => {
    overlay.current?.scrollTo(0, textareaRef.current?.scrollTop ?? 0);
  });

  if (!split) return null;
  return (
    <div
      ref={overlay}
      aria-hidden
      style={style}
      className="pointer-events-none absolute overflow-hidden border-transparent wrap-break-word whitespace-pre-wrap"
    >
      {split.committed}
      <span className="text-ink-3">{split.pending}</span>
      {/* Keeps the line that a trailing break begins. */}
      {'\u200B'}
    </div>
  );
}
