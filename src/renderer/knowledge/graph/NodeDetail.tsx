/*
 * Shows the pane for the selected node: its type and confidence, its claims, its links and a way
 * to its doc or wiki page. Links come from the shown part of the graph, so they follow the
 * filters. A click on one passes the other node's id to onSelect, which moves the pane there.
 */
import { BookOpen, FileText, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { Link } from 'react-router';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { percent, type Claim } from './entities.ts';
import { relationLabel, touches, type Graph, type GraphNode } from './graphModel.ts';
import { TypeBadge, TypeDot } from './TypeBadge.tsx';

/**
 * Of 20 claims, 15 are listed, followed by "and 5 more", while the heading still says 20.
 */
const MAX_CLAIMS_SHOWN = 15;

interface NodeDetailProps {
  node: GraphNode;
  shown: Graph;
  claims: readonly Claim[];
  onSelect: (id: string | null) => void;
}

export function NodeDetail({ node, shown, claims, onSelect }: NodeDetailProps) {
  // A file gets no confidence, and its button opens the doc by id instead of a wiki page.
  const isFile = node.kind === 'file';
  const links = shown.edges.filter((edge) => touches(edge, node));
  // A mention reads differently from each end: a file mentions an entity, and the entity is
  // mentioned in the file. Every other kind goes under "Linked to". A heading without links gets
  // no entry in the map, and so no section.
  const groups = Map.groupBy(links, ({ kind }) =>
    kind === 'mention' ? (isFile ? 'Mentions' : 'Mentioned in') : 'Linked to',
  );
  return (
    <aside
      aria-label={node.name}
      className="w-60 shrink-0 overflow-y-auto border-l border-line text-ui wide:w-72"
    >
      <div className="grid gap-2 p-4">
        <div className="flex items-start">
          <h3 className="min-w-0 flex-1 text-head wrap-anywhere">{node.name}</h3>
          <IconButton icon={X} label="Clear selection" className="-mr-1.5" onClick={() => onSelect(null)} />
        </div>
        <p className="flex items-center gap-2 text-small text-ink-2">
          <TypeBadge type={node.type} />
          {!isFile && `${percent(node.confidence)} confidence`}
        </p>
      </div>
      {claims.length > 0 && (
        <Section title={`Claims (${claims.length})`}>
          {claims.slice(0, MAX_CLAIMS_SHOWN).map(({ id, statement }) => (
            <li key={id} className="py-0.75 text-ink-2 wrap-anywhere">
              {statement}
            </li>
          ))}
          {claims.length > MAX_CLAIMS_SHOWN && (
            <li className="text-ink-3">and {claims.length - MAX_CLAIMS_SHOWN} more</li>
          )}
        </Section>
      )}
      {[...groups].map(([title, edges]) => (
        <Section key={title} title={title}>
          {edges.map(({ source, target, relation, kind }) => {
            // The edge may run either way. This compares by identity, so node must be the very
            // object that the edges of shown refer to.
            const other = source === node ? target : source;
            return (
              <li key={`${source.id} ${target.id} ${relation}`} className="-mx-1.5">
                <button
                  type="button"
                  onClick={() => onSelect(other.id)}
                  className="flex h-6.5 w-full items-center gap-2 rounded-2 px-1.5 text-left hover:bg-hover"
                >
                  <TypeDot type={other.type} />
                  <span className="flex-1 truncate">{other.name}</span>
                  {kind === 'relation' && (
                    <span className="max-w-24 truncate text-small text-ink-2">{relationLabel(relation)}</span>
                  )}
                </button>
              </li>
            );
          })}
        </Section>
      ))}
      <div className="border-t border-line p-4">
        <Link
          to={`/knowledge?${new URLSearchParams(isFile ? { doc: node.id } : { view: 'wiki', entity: node.id })}`}
          className={buttonStyles({ size: 'sm' })}
        >
          {isFile ? <FileText /> : <BookOpen />}
          {isFile ? 'Open doc' : 'Open wiki page'}
        </Link>
      </div>
    </aside>
  );
}

/**
 * The children go straight into a ul, so callers pass li elements.
 */
function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="border-t border-line px-4 py-3">
      <h4 className="mb-1 font-semibold">{title}</h4>
      <ul>{children}</ul>
    </section>
  );
}
