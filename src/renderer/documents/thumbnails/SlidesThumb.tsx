/*
 * Shows a deck in two independent ways. One is drawn in markup from the preview that the caller
 * passes down, and makes no request. The other asks the API for a finished picture by the deck's
 * id and shows a text in its place until there is one.
 */
import { api } from '#renderer/shell/procedures/index.ts';
import { countOf } from '#shared/countOf.ts';
import { cn } from '#renderer/ui/cn.ts';
import { CornerBadge, RISES, type DrawingProps } from './ThumbFrame.tsx';

/**
 * The cards lie on one another and are painted in the order of the markup, so the front card must
 * come last.
 */
const card = 'absolute inset-0 rounded-1 border border-line bg-sheet';

/** A title slide, on a stack when the deck has more. */
export function SlidesThumb({ preview, compact }: DrawingProps) {
  // While the preview loads, the deck is undefined: a blank card is drawn, without stack or count.
  const deck = preview?.kind === 'slides' ? preview : undefined;
  return (
    <>
      <div className={cn('absolute inset-0 m-auto aspect-video', compact ? 'w-[76%]' : 'w-[74%]', RISES)}>
        {!compact && deck && deck.count > 1 && (
          <>
            <div className={cn(card, 'translate-x-2 -translate-y-2 opacity-50')} />
            <div className={cn(card, 'translate-x-1 -translate-y-1 opacity-75')} />
          </>
        )}
        <div className={cn(card, 'flex flex-col justify-center overflow-hidden px-[9%] shadow-1')}>
          {!compact && <span className="absolute top-[12%] left-[9%] h-0.5 w-[14%] bg-accent-ink" />}
          <b className="line-clamp-2 text-[1.4em] leading-tight text-ink">{deck?.title}</b>
          {!compact && deck?.subtitle && <span className="mt-0.5 truncate">{deck.subtitle}</span>}
        </div>
      </div>
      {!compact && deck && <CornerBadge>{countOf(deck.count, 'slide')}</CornerBadge>}
    </>
  );
}

/** A deck's first slide as the exports draw it. */
export function SlideThumbnail({ id }: { id: string }) {
  // The picture and the text in its place are equally high, so nothing moves when the picture
  // arrives.
  const { data } = api.artifacts.getSlideThumbnail.useQuery({ id });
  return data?.thumbnailDataUrl ? (
    <img src={data.thumbnailDataUrl} alt="Slide preview" className="h-20 w-full object-cover" />
  ) : (
    <div className="grid h-20 place-items-center bg-well text-small text-ink-2">Slides preview</div>
  );
}
