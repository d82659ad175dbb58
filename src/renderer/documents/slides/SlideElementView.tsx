/* eslint-disable react/no-array-index-key -- what is drawn here has no state, and nothing but its place */
/** Elements as the exports draw them, for the canvas and the list of slides. */
import { memo, type ReactNode } from 'react';
import { isSafeLink } from '#shared/externalUrl.ts';
import {
  elementStyle,
  paragraphClass,
  paragraphStyle,
  runStyle,
  type SlideElement,
  type SlideParagraph,
  type SlideRun,
  textboxClass,
} from '#shared/slides/index.ts';
import { cn } from '#renderer/ui/cn.ts';
import { textOf } from './commands.ts';

/** Thinner than this, an element is given a margin to be hit by. */
const THIN = 10;
const PROMPTS: Partial<Record<string, string>> = { title: 'Add a title', subtitle: 'Add a subtitle' };

const isStored = (src: string) => /^(?:data:|tavrin-attachment:)/.test(src);

function StaticRunSpan({ run }: { run: SlideRun }) {
  const Tag = run.link && isSafeLink(run.link) ? 'a' : 'span';
  return <Tag style={runStyle(run)}>{run.text}</Tag>;
}

const StaticParagraph = ({ paragraph }: { paragraph: SlideParagraph }) => (
  <div className={paragraphClass(paragraph)} style={paragraphStyle(paragraph)}>
    {paragraph.bullet === 'disc' && <span className="tavrin-bullet-marker">•</span>}
    {paragraph.runs.map((run, at) => (
      <StaticRunSpan key={at} run={run} />
    ))}
  </div>
);

function Content({ element }: { element: SlideElement }) {
  const { content } = element;
  if (content.kind === 'text') {
    return (
      <div className={textboxClass(element)}>
        {content.paragraphs.map((paragraph, at) => (
          <StaticParagraph key={at} paragraph={paragraph} />
        ))}
      </div>
    );
  }
  if (content.kind === 'shape' || !isStored(content.src)) return null;
  return (
    <img src={content.src} alt={content.originalName ?? ''} draggable={false} className="tavrin-image" />
  );
}

export const ThumbnailElement = ({ element }: { element: SlideElement }) => (
  <div className="tavrin-element" style={elementStyle(element)}>
    <Content element={element} />
  </div>
);

/** What stands in the place of an element that the exports show nothing of. */
function hintOf(element: SlideElement): string | undefined {
  const { content, role = '' } = element;
  if (content.kind === 'text' && textOf(element) === '') return PROMPTS[role] ?? 'Add text';
  if (content.kind !== 'image' || isStored(content.src)) return undefined;
  return 'This picture is not stored in the deck. Put it in with “Add picture”.';
}

/** `children` is the editor of its text, while that is open. */
export const SlideElementView = memo(function SlideElementView(props: {
  element: SlideElement;
  children?: ReactNode;
}) {
  const { element, children } = props;
  const hint = !children && hintOf(element);
  const isThin = Math.min(element.rect.w, element.rect.h) < THIN;
  return (
    <div
      data-element={element.id}
      className={cn('tavrin-element cursor-move', isThin && 'before:absolute before:-inset-1.5')}
      style={elementStyle(element)}
    >
      {children || <Content element={element} />}
      {hint && (
        <div className="absolute inset-0 grid place-items-center overflow-hidden border border-dashed text-center text-[20px] opacity-70">
          {hint}
        </div>
      )}
    </div>
  );
});
