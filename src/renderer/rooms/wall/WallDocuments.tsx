/*
 * Shows what a room has written, first as a paged list and then one object at a time. A row of the
 * list hands its kind and id to the wall, and the sources cited under an object open in the same
 * way. WallObject loads its content by that reference and offers the actions that suit a document
 * or a card. Saving to Knowledge is left to the caller, who gets the loaded object.
 */
import { FileText, Files } from 'lucide-react';
import { Link } from 'react-router';
import { compactDate } from '#renderer/cards/room/cardPresentation.ts';
import { MarkdownContent } from '#renderer/chat/markdown/MarkdownContent.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import type { RoomSourceRef } from '#shared/rooms/index.ts';
import type { RoomSlots } from '../programViews.ts';
import { useRoom, type RoomObjectRef } from '../screen/roomContext.ts';

/**
 * Called with the object as it was loaded, so the content still has the heading that the view
 * leaves out.
 */
export type SaveToKnowledge = (
  source: RoomSourceRef & { title: string; summary: string; content: string },
) => void;

/** The Artifacts tab: what the room has written, newest first. */
export function RoomDocuments() {
  // Opening a document changes nothing in this list; the wall gets the reference and takes it from
  // there.
  const { key, wall } = useRoom();
  // Read again on each mount because of the zero stale time, while pages already in the cache can
  // show at once.
  const list = api.programs.roomOutputs.useInfiniteQuery(key, {
    // Each page names the cursor of the next. A page without one ends the list and takes "Show
    // more" away.
    getNextPageParam: ({ nextCursor }) => nextCursor,
    staleTime: 0,
  });
  // Asks for data before it looks at the error, so a failed reload leaves the loaded list
  // standing. The error takes over only when there is nothing to show.
  if (!list.data) {
    return list.error ? (
      <ErrorState text={list.error.message} onRetry={() => void list.refetch()} />
    ) : (
      <LoadingRows />
    );
  }
  // The pages are joined in the order they came, without sorting here.
  const documents = list.data.pages.flatMap(({ artifacts }) => artifacts);
  if (documents.length === 0)
    return (
      <EmptyState
        icon={Files}
        title="No documents yet"
        text="Ask the room for a report, a quote or a plan, and it will appear here."
      />
    );
  return (
    <ul>
      {documents.map(({ id, title, updatedAt }) => (
        <li key={id} className="border-t border-line first:border-t-0">
          <button
            type="button"
            className="flex min-h-11 w-full items-center gap-2.5 px-4 py-2 text-left -outline-offset-2 hover:bg-hover"
            onClick={() => wall.openOnWall({ kind: 'artifact', id })}
          >
            <FileText className="text-ink-3" />
            <span className="line-clamp-2 flex-1 font-medium wrap-anywhere">{title}</span>
            <span className="text-small text-ink-3">{compactDate(updatedAt)}</span>
          </button>
        </li>
      ))}
      {list.hasNextPage && (
        <li className="border-t border-line p-3 text-center">
          <Button
            size="sm"
            variant="quiet"
            pending={list.isFetchingNextPage}
            onClick={() => void list.fetchNextPage()}
          >
            Show more
          </Button>
        </li>
      )}
    </ul>
  );
}

/**
 * A component of its own because `useSlots` is a hook: WallObject returns early while it loads,
 * and a view may bring no slots, so calling it there would break the order of hooks.
 */
const Annotation = ({ useSlots, id }: { useSlots: () => RoomSlots; id: string }) =>
  useSlots().artifactAnnotation?.(id);

/** Most documents begin with their title, which stands above them already. */
const withoutTitle = (content: string, title: string): string =>
  content.replace(/^#+ *(.+)\n*/, (line, heading: string) => (heading.trim() === title.trim() ? '' : line));

interface WallObjectProps {
  /**
   * Part of the query's input, so another reference loads and caches its own object.
   */
  source: RoomObjectRef;
  /**
   * Only hides the pin button. The caller keeps the state, and pinning changes it by way of the
   * room's extras, not here.
   */
  pinned: boolean;
  onSave: SaveToKnowledge;
}

/** A document or a card, pinned or open for a look. */
export function WallObject({ source, pinned, onSave }: WallObjectProps) {
  const { key, wall, view, results, openResult, setDocumentTarget } = useRoom();
  const utils = api.useUtils();
  const { data, error, refetch } = api.programs.wallObject.useQuery(
    { ...key, ref: source },
    { staleTime: 0 },
  );
  // The invalidation is returned, so the button stays busy until the extras have been read again.
  const pin = api.programs.pinWallTab.useMutation({
    onSuccess: () => utils.programs.roomExtras.invalidate(key),
    onError: toastError,
  });
  // As in the list, the error shows only without data. A reload that fails later leaves the open
  // object in place.
  if (!data) {
    return error ? (
      <ErrorState
        title="This could not be opened"
        text="It may have been deleted. Try again, or close its tab."
        detail={error.message}
        onRetry={() => void refetch()}
      />
    ) : (
      <LoadingRows />
    );
  }

  // For a document, the content goes through withoutTitle before it is shown: with the title
  // "Plan", a first line "# Plan" goes together with the line breaks after it, while "# Costs"
  // stays. A heading further down is not touched, because the pattern holds only at the very
  // start.
  const { id, title, revision, content, sources = [] } = data;
  // Decides between rendered Markdown and plain text, and which buttons appear.
  const isDocument = source.kind === 'artifact';
  // A card can be opened in Work only if it is among the room's results. When it is not found
  // there, its text still shows, without that button.
  const card = isDocument ? undefined : results.find((one) => one.id === id);
  return (
    <article className="space-y-3 px-5 py-4">
      <h3 className="text-head wrap-anywhere">{title}</h3>
      <div className="flex flex-wrap gap-2">
        {card && (
          <Button size="sm" onClick={() => openResult(card)}>
            Open in Work
          </Button>
        )}
        {isDocument && (
          <Link to={`/artifacts/${encodeURIComponent(id)}`} className={buttonStyles({ size: 'sm' })}>
            Open document
          </Link>
        )}
        {isDocument && revision && (
          <Button size="sm" onClick={() => setDocumentTarget({ id, revision, title })}>
            Ask for changes
          </Button>
        )}
        {!pinned && (
          <Button
            size="sm"
            variant="quiet"
            pending={pin.isPending}
            onClick={() => pin.mutate({ ...key, ref: source, title })}
          >
            Pin to wall
          </Button>
        )}
        <Button size="sm" variant="quiet" onClick={() => onSave(data)}>
          Save to Knowledge
        </Button>
      </div>
      {isDocument ? (
        <MarkdownContent content={withoutTitle(content, title)} />
      ) : (
        <p className="text-ui wrap-anywhere whitespace-pre-wrap">{content}</p>
      )}
      {sources.length > 0 && (
        <div className="flex flex-wrap items-center gap-1 border-t border-line pt-3">
          <span className="kind mr-1">Sources</span>
          {sources.map(({ kind, id: cited, title: name }) =>
            kind === 'response' ? null : (
              <Button
                key={cited}
                size="sm"
                variant="quiet"
                className="max-w-full"
                onClick={() => wall.openOnWall({ kind, id: cited })}
              >
                <span className="truncate leading-normal">{name}</span>
              </Button>
            ),
          )}
        </div>
      )}
      {isDocument && view.useSlots && <Annotation useSlots={view.useSlots} id={id} />}
    </article>
  );
}
