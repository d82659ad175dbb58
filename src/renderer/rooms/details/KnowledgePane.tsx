/*
 * Builds the Knowledge tab of the room details: instruction documents, background reading, then
 * the summaries saved from work. The first two sections come ready-made from RoomDocs; the third
 * is built here from the roomKnowledge query. One row at a time can be unfolded to show its source
 * excerpt, and each row has a menu to open or edit, rescope and remove it. Rescoping and removing
 * send back the version that the row was drawn from, and both refresh the room when they settle,
 * whether they succeeded or not.
 */
import { ArrowUpRight } from 'lucide-react';
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Chevron } from '#renderer/ui/Disclosure.tsx';
import { MenuItem, MenuSeparator } from '#renderer/ui/Menu.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import type { ProgramKnowledge } from '#shared/rooms/index.ts';
import { useRoom } from '../screen/roomContext.ts';
import { useRefreshRoom } from '../setup/useRefreshRoom.ts';
import { ProgramKnowledgeEditor } from '../timeline/ProgramKnowledgeEditor.tsx';
import { FRESH, Note, PaneLoading, Problem, RowMenu, Rows, Section } from './paneParts.tsx';
import { knowledgeAddress, RoomContextDocs, RoomInstructionDocs } from './RoomDocs.tsx';

/**
 * A scopeKey of this value means that the item applies in every room; a single room is written as
 * `program:` plus its id. The row's label, the menu wording and the scope sent on a change all
 * depend on this comparison.
 */
const ALL_ROOMS = '*';
/**
 * Passing undefined as the locale uses that of the user's system, and the day is the local one, so
 * a timestamp close to midnight UTC can show a different date from the one in the ISO string.
 */
const localDate = (iso: string) => new Date(iso).toLocaleDateString(undefined, { dateStyle: 'medium' });

export const KnowledgePane = () => (
  <>
    <RoomInstructionDocs />
    <RoomContextDocs />
    <SavedKnowledge />
  </>
);

/**
 * The list below is drawn straight from the query data; local state holds just which row is
 * unfolded and which item is in the editor. A refresh can therefore replace the rows without
 * disturbing either.
 */
function SavedKnowledge() {
  const { key, workspaceId, programId, program } = useRoom();
  const navigate = useNavigate();
  const refresh = useRefreshRoom();
  // Holds one id, so unfolding a second row folds the first. If the item with that id goes away,
  // the id matches no row and nothing needs to be reset.
  const [expanded, setExpanded] = useState<string>();
  // A copy of the item as it was when Edit was pressed, not an id. A refetch while the editor is
  // open does not change what the editor was given; closing and saving both clear it, which takes
  // the editor off the screen.
  const [edited, setEdited] = useState<ProgramKnowledge>();
  const { data: items, error, isPending } = api.programs.roomKnowledge.useQuery(key, FRESH);
  // Also after a refusal: the next try must name the item as it is now.
  const rescope = api.knowledge.changeApplicability.useMutation({ onSettled: refresh });
  // The pane has one error slot for both mutations and shows the one submitted last: with a
  // rescope at 2000 and a removal at 1000, the rescope's error is shown, or nothing if it
  // succeeded. On a tie, as before either has been used, the removal's is read. A load error comes
  // before both.
  const remove = api.programs.removeRoomKnowledge.useMutation({ onSettled: refresh });

  // Builds the menu for one row. Because both mutations are shared by the whole list, a pending
  // removal disables Remove in every row, and a pending rescope does the same for the sharing
  // entry.
  function menuOf(item: ProgramKnowledge) {
    // An item with a documentId is opened at its Knowledge address; one without is edited in
    // place. Rescoping needs both values, since the mutation names the document and sends
    // applicabilityUpdatedAt as the version it expects. Removal goes by the item's own id and
    // revision instead.
    const { documentId, applicabilityUpdatedAt } = item;
    // The sharing entry is a toggle, and this decides its direction: a shared item is sent
    // `program:<this room's id>`, any other item is sent '*'. An originProgramId already on the
    // item is kept, and this room's id is used only when there is none. A usage other than
    // 'instruction' is sent as 'context'.
    const isShared = item.scopeKey === ALL_ROOMS;
    return (
      <RowMenu label={item.summary}>
        {documentId ? (
          <MenuItem icon={ArrowUpRight} onSelect={() => void navigate(knowledgeAddress(documentId))}>
            Open in Knowledge
          </MenuItem>
        ) : (
          <MenuItem onSelect={() => setEdited(item)}>Edit</MenuItem>
        )}
        {documentId && applicabilityUpdatedAt && (
          <MenuItem
            disabled={rescope.isPending}
            onSelect={() =>
              rescope.mutate({
                workspaceId,
                targetType: 'knowledge_doc',
                targetId: documentId,
                scopeKey: isShared ? `program:${programId}` : ALL_ROOMS,
                usage: item.usage === 'instruction' ? 'instruction' : 'context',
                originProgramId: item.originProgramId ?? programId,
                expectedUpdatedAt: applicabilityUpdatedAt,
              })
            }
          >
            {isShared ? `Keep in ${program.name} only` : 'Share with all rooms'}
          </MenuItem>
        )}
        <MenuSeparator />
        <MenuItem
          destructive
          disabled={remove.isPending}
          onSelect={() => remove.mutate({ ...key, id: item.id, expectedRevision: item.revision })}
        >
          Remove
        </MenuItem>
      </RowMenu>
    );
  }

  return (
    <Section title="Saved from work">
      {isPending && <PaneLoading />}
      {items?.length === 0 && (
        <Note>When you save a card, a reply or a document to Knowledge, its summary appears here.</Note>
      )}
      <Rows>
        {items?.map((item) => {
          // legacy adds a word to the line under the summary and also suppresses the Confirmed
          // pill, even where authority is 'user_confirmed'.
          const { id, summary, source, legacy } = item;
          // Besides showing the excerpt, this switches the summary from one truncated line to the
          // full text with its line breaks.
          const isOpen = id === expanded;
          return (
            <li key={id} className="space-y-2 px-3 py-2.5">
              <div className="flex items-center gap-2">
                <button
                  type="button"
                  aria-expanded={isOpen}
                  className="flex min-w-0 flex-1 items-center gap-3 rounded-1 text-left"
                  onClick={() => setExpanded(isOpen ? undefined : id)}
                >
                  <Chevron open={isOpen} />
                  <span className="min-w-0">
                    <span
                      className={cn(
                        'block font-semibold',
                        isOpen ? 'wrap-anywhere whitespace-pre-wrap' : 'truncate',
                      )}
                    >
                      {summary}
                    </span>
                    <span className="block text-ink-2">
                      Saved from work · {localDate(item.savedAt)}
                      {item.scopeKey === ALL_ROOMS && ' · shared with all rooms'}
                      {legacy && ' · legacy'}
                    </span>
                  </span>
                </button>
                {!legacy && item.authority === 'user_confirmed' && <Pill tone="done">Confirmed</Pill>}
                {menuOf(item)}
              </div>
              {isOpen && (
                <>
                  <Note>
                    From <em>{source.title}</em> · {localDate(source.at)}
                    {source.kind === 'response' && ' · room response, not independently verified'}
                  </Note>
                  <p
                    tabIndex={0}
                    className="max-h-40 overflow-y-auto rounded-2 bg-well p-2.5 wrap-anywhere whitespace-pre-wrap"
                  >
                    {source.excerpt}
                  </p>
                </>
              )}
            </li>
          );
        })}
      </Rows>
      <Problem of={error ?? (rescope.submittedAt > remove.submittedAt ? rescope : remove).error} />
      {edited && (
        <ProgramKnowledgeEditor
          {...key}
          programName={program.name}
          target={{
            result: { ...edited.source, summary: edited.summary, content: edited.source.excerpt },
            saved: edited,
          }}
          onClose={() => setEdited(undefined)}
          onSaved={() => setEdited(undefined)}
        />
      )}
    </Section>
  );
}
