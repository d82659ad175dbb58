/* eslint-disable react/no-array-index-key -- what is drawn here has no state, and nothing but its place */
import type { ArtifactPreview, PreviewLine } from '#shared/documents/index.ts';
import type { ArtifactType } from '#shared/schemas/artifact.ts';
import { columnLetter } from '#shared/spreadsheets/content.ts';
import { cn } from '#renderer/ui/cn.ts';
import { SlidesThumb } from './SlidesThumb.tsx';
import { CornerBadge, Paper, ThumbFrame, type DrawingProps } from './ThumbFrame.tsx';

/**
 * Percentages of the paper's width. Placeholder also uses them as React keys, so no two may be
 * equal.
 */
const BAR_WIDTHS = [78, 92, 64, 86, 70];
/**
 * Columns from the ninth on keep their head cell but get no letter in it.
 */
const LETTERED_COLUMNS = 8;
const SHEET_TABS = 4;
const PAGE_LINES = 5;
/**
 * Decides which cells are set to the right. One leading sign is allowed: "-1,200.50", "€30" and
 * "12%" match, while "May 5" and "-$5" stay on the left.
 */
const NUMBER_SHAPE = /^[-$€£]?[\d,.]+%?$/;

interface PaperThumbProps {
  type: ArtifactType;
  fileFormat?: string | null;
  name: string;
  /** None while the previews load. */
  preview?: ArtifactPreview;
  /** For a list's row. */
  compact?: boolean;
}

/** A small drawing of a document's first page. It rises while a parent with the class `group` is hovered. */
export function PaperThumb({ type, fileFormat, name, preview, compact = false }: PaperThumbProps) {
  // A format such as "pdf" becomes "PDF". Without one the badge is undefined, which also leaves
  // out the corner badge and changes the words of TextThumb's card.
  const badge = fileFormat?.toUpperCase();
  // The props that each of the four drawings takes; TextThumb needs the name and badge besides,
  // for its card.
  const drawing = { preview, compact };
  return (
    <ThumbFrame compact={compact}>
      {type === 'slides' ? (
        <SlidesThumb {...drawing} />
      ) : (
        <Paper compact={compact}>
          {type === 'spreadsheet' ? (
            <SheetThumb {...drawing} />
          ) : type === 'html' && !fileFormat ? (
            <WebThumb {...drawing} />
          ) : (
            <TextThumb {...drawing} name={name} badge={badge} />
          )}
        </Paper>
      )}
      {badge && !compact && <CornerBadge>{badge}</CornerBadge>}
    </ThumbFrame>
  );
}

/**
 * Ends in one of three drawings: grey bars while there is no preview, a card with the name when
 * the preview holds no lines, or the lines themselves.
 */
function TextThumb({ preview, name, badge, compact }: DrawingProps & { name: string; badge?: string }) {
  // A preview that is undefined is still loading. This has to be told apart from one that came
  // back empty, which goes on to the card below.
  if (!preview) return <Placeholder compact={compact} />;
  // The kind is tested first, since only a text preview is known to have lines. An empty PDF reads
  // "PDF file" under its name; a note without a file format reads "Empty".
  if (preview.kind !== 'text' || preview.lines.length === 0) {
    return (
      <div className="flex h-3/4 flex-col items-center justify-center gap-[0.5em] px-[1.5em]">
        {badge && <span className="size-[2em] rounded-full border-[0.25em] border-line-2" />}
        <b className="max-w-full truncate text-[1.25em] text-ink">{name}</b>
        <span>{badge ? `${badge} file` : 'Empty'}</span>
      </div>
    );
  }
  // The lines are not cut here: what runs past the paper's lower edge is clipped by Paper.
  return (
    <div className="p-[1.5em] font-serif">
      {preview.lines.map((line, at) => (
        <Line key={at} line={line} compact={compact} />
      ))}
    </div>
  );
}

/**
 * Only a row uses the value; the other kinds draw their text alone.
 */
function Line({ line: { kind, text, value }, compact }: { line: PreviewLine; compact: boolean }) {
  // The compact size drops the margin between lines, so that more of them fit into its small
  // frame.
  const gap = !compact && 'mb-[0.4em]';
  switch (kind) {
    case 'heading':
      return <div className={cn('truncate text-[1.25em] font-bold text-ink', gap)}>{text}</div>;
    // The value does not shrink but may take three fifths of the width at most, so a long label is
    // truncated before a short value is.
    case 'row':
      return (
        <div className="flex justify-between gap-[1em] border-b border-line py-[0.15em]">
          <span className="truncate">{text}</span>
          {value && <span className="max-w-3/5 shrink-0 truncate tabular-nums">{value}</span>}
        </div>
      );
    // The dot is a flex item that must not shrink, or a long text beside it would squeeze it flat.
    case 'bullet':
      return (
        <div className={cn('flex gap-[0.6em] pl-[0.4em]', gap)}>
          <span className="mt-[0.55em] size-[0.35em] shrink-0 rounded-full bg-ink-3" />
          {text}
        </div>
      );
    case 'paragraph':
      return <div className={cn(gap)}>{text}</div>;
  }
}

const Placeholder = ({ compact }: { compact: boolean }) => (
  <div className={cn('grid p-[1.5em]', compact ? 'gap-0.5' : 'gap-2')}>
    {BAR_WIDTHS.map((width) => (
      <div key={width} className="h-[0.7em] rounded-full bg-line" style={{ width: `${width}%` }} />
    ))}
  </div>
);

/**
 * Column names that differ from their letters are put in front as a bold row 1, which moves the
 * data to row 2: the column "Sum" over a 9 gives "1 Sum" and "2 9". A column named just "A" adds
 * no such row, and the 9 stands in row 1. The row numbers are counted from this joined list, so
 * the names must be joined before the rows are mapped.
 */
function SheetThumb({ preview, compact }: DrawingProps) {
  // A preview of another kind, such as an empty one, also keeps the bars, not only one that is
  // still loading.
  if (preview?.kind !== 'sheet') return <Placeholder compact={compact} />;
  // Columns that nobody has named bear their letters, which stand above them already.
  const isNamed = preview.columns.some((name, at) => name !== columnLetter(at));
  const cell = 'truncate border-r border-b border-line px-[0.4em] py-[0.15em]';
  // Shared by the letters above and the row numbers at the left, so that both edges look alike.
  const margin = cn(cell, 'bg-well text-center');
  return (
    <>
      <table className="w-full table-fixed">
        <thead>
          <tr>
            <td className={cn(margin, 'w-[2em]')} />
            {preview.columns.map((_, at) => (
              <td key={at} className={margin}>
                {at < LETTERED_COLUMNS && columnLetter(at)}
              </td>
            ))}
          </tr>
        </thead>
        <tbody>
          {[...(isNamed ? [preview.columns] : []), ...preview.rows].map((row, index) => (
            <tr key={index} className={cn(isNamed && index === 0 && 'font-bold text-ink')}>
              <td className={cn(margin, 'font-normal text-ink-2')}>{index + 1}</td>
              {row.map((text, at) => (
                <td key={at} className={cn(cell, NUMBER_SHAPE.test(text) && 'text-right text-ink')}>
                  {text}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
      {!compact && preview.sheets.length > 0 && (
        <div className="absolute inset-x-0 bottom-0 z-1 flex border-t border-line bg-well">
          {preview.sheets.slice(0, SHEET_TABS).map((name, at) => (
            <span
              key={at}
              className={cn('truncate px-1.5 pt-0.5 pb-1.25', at === 0 && 'bg-sheet font-bold text-ink')}
            >
              {name}
            </span>
          ))}
        </div>
      )}
    </>
  );
}

/**
 * Three dots stand for a browser's bar, above a title band and the first five lines. The kind of a
 * line is ignored, so a heading looks like a paragraph here.
 */
function WebThumb({ preview, compact }: DrawingProps) {
  // As in SheetThumb, the bars stay for a missing preview and for one of another kind. A title
  // that is null or empty falls back to "Page" further down.
  if (preview?.kind !== 'html') return <Placeholder compact={compact} />;
  return (
    <>
      <div className="flex gap-[0.4em] border-b border-line bg-well p-[0.6em]">
        {[0, 1, 2].map((dot) => (
          <span key={dot} className="size-[0.6em] rounded-full bg-line-2" />
        ))}
      </div>
      <div className="truncate bg-accent-tint p-[1em] text-[1.25em] font-bold text-accent-ink">
        {preview.title || 'Page'}
      </div>
      <div className="space-y-[0.4em] p-[1.25em]">
        {preview.lines.slice(0, PAGE_LINES).map(({ text }, at) => (
          <div key={at}>{text}</div>
        ))}
      </div>
    </>
  );
}
