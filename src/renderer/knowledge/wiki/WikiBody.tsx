/* oxlint-disable react/no-array-index-key -- lines and their pieces have only their place */
import type { ReactNode } from 'react';

interface Links {
  hasPage: (name: string) => boolean;
  onNavigate: (name: string) => void;
}

/** A page in the wiki's own markup: a block for each line, and `[[Name]]` for a link. */
export function WikiBody({ body, ...links }: Links & { body: string }) {
  return (
    <div className="wrap-anywhere">
      {body.split(/\r?\n/).map((line, index) => (
        <Line key={index} line={line} {...links} />
      ))}
    </div>
  );
}

function Line({ line, ...links }: Links & { line: string }) {
  if (!line.trim()) return <div className="h-2" />;
  if (line.startsWith('# ')) return <h3 className="mt-2 mb-1 text-head">{line.slice(2)}</h3>;
  if (line.startsWith('## ')) return <h3 className="kind mt-3 mb-1.5 block">{line.slice(3)}</h3>;
  if (line.startsWith('### ')) return <h4 className="mt-2 font-semibold">{line.slice(4)}</h4>;
  if (line.startsWith('- ')) {
    return (
      <p className="flex gap-2 py-0.5">
        <span aria-hidden className="text-ink-3">
          •
        </span>
        <span>{renderInline(line.slice(2), links)}</span>
      </p>
    );
  }
  if (line.startsWith('> '))
    return (
      <blockquote className="border-l-2 border-line-2 pl-3 text-ink-2 italic">{line.slice(2)}</blockquote>
    );
  if (/^-{3,}$/.test(line)) return <hr className="my-3 border-line" />;
  return <p>{renderInline(line, links)}</p>;
}

function renderInline(line: string, { hasPage, onNavigate }: Links): ReactNode[] {
  // Every second piece is the name inside a link.
  return line.split(/\[\[([^\]]+)]]/).map((piece, index) => {
    if (index % 2 === 0) return piece;
    return hasPage(piece) ? (
      <button
        key={index}
        type="button"
        className="text-left text-accent-ink underline underline-offset-2"
        onClick={() => onNavigate(piece)}
      >
        {piece}
      </button>
    ) : (
      <i key={index} className="text-ink-2">
        {piece}
      </i>
    );
  });
}
