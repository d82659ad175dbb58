/*
 * Lists the documents attached to a room, once for instructions and once for background reading,
 * and lets the user attach or detach them. Both lists read the same roomDocs query and pick their
 * half by usage. The attach button opens a popover that searches for candidates and marks those
 * that cannot be chosen, with the reason. A successful attachment closes the popover, and the room
 * refresh then brings the new document into the list.
 */
import { keepPreviousData } from '@tanstack/react-query';
import { Check, FileText } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { formatTimeAgo } from '#renderer/ui/formatTimeAgo.ts';
import { MenuItem } from '#renderer/ui/Menu.tsx';
import { Popover } from '#renderer/ui/Popover.tsx';
import { SearchField } from '#renderer/ui/SearchField.tsx';
import { useMinute } from '#renderer/ui/useMinute.ts';
import { useRoom } from '../screen/roomContext.ts';
import { useRefreshRoom } from '../setup/useRefreshRoom.ts';
import { DASHED, FRESH, Note, OpenLink, Problem, Row, RowMenu, Rows, Section } from './paneParts.tsx';

/**
 * The values do two jobs: they are sent to attachRoomDoc, and they are compared with a candidate's
 * status to tell whether it is already in this very list.
 */
type Usage = 'instruction' | 'context';

/**
 * Words for where a document came from, keyed by its source. The edit time is appended only when
 * the document has one.
 */
const SOURCES = {
  pack: 'Came with this room',
  rules: 'Standing rules',
  program: 'Room guideline',
  uploaded: 'Uploaded',
  new: 'Written for this room',
  attached: 'From Knowledge',
};
/**
 * Also compared by identity further down to choose the check mark, so it must stay different from
 * every text in REASONS.
 */
const HERE = 'Already in this room';
/**
 * Keyed by candidate status. A status that is not listed gives undefined, which means that nothing
 * stands in the way and the document can be attached.
 */
const REASONS: Record<string, string | undefined> = {
  instruction: 'An instruction in this room',
  context: 'In this room’s Knowledge',
  all_rooms: 'Already applies to all rooms',
};

/**
 * The id is encoded so that characters such as & or # in it cannot end the query parameter early:
 * `a&b` becomes `/knowledge?doc=a%26b`.
 */
export const knowledgeAddress = (docId: string): string => `/knowledge?doc=${encodeURIComponent(docId)}`;

export const RoomInstructionDocs = () => (
  <DocList usage="instruction" title="Documents" hint="Instructions that the crew follows." />
);

export const RoomContextDocs = () => (
  <DocList usage="context" title="Background reading" hint="What the crew may look things up in." />
);

/**
 * One component serves both sections; usage selects the half of the data to show and is passed on
 * to the picker, so a document attached from a section lands in that same section.
 */
function DocList({ usage, title, hint }: { usage: Usage; title: string; hint: string }) {
  useMinute();
  const { key } = useRoom();
  const refresh = useRefreshRoom();
  const { data, error } = api.programs.roomDocs.useQuery(key, FRESH);
  // Refreshes only after success. A refused detachment leaves the row where it is, with the error
  // under the list. While one is pending, the detach entry is disabled for every row of this list.
  const detach = api.programs.detachRoomDoc.useMutation({ onSuccess: refresh });
  // Falls back to an empty list while loading or after a failure, so the attach button is there
  // from the start.
  const docs = (usage === 'instruction' ? data?.instructions : data?.context) ?? [];
  return (
    <Section title={title} hint={hint}>
      <Rows>
        {docs.map((doc) => (
          <Row
            key={doc.docId}
            mark={<FileText className="text-ink-3" />}
            title={doc.title}
            hint={SOURCES[doc.source] + (doc.updatedAt ? ` · edited ${formatTimeAgo(doc.updatedAt)}` : '')}
          >
            <OpenLink to={knowledgeAddress(doc.docId)} label="Open" of={doc.title} />
            {doc.detachable ? (
              <RowMenu lead="More" label={doc.title}>
                <MenuItem
                  destructive
                  disabled={detach.isPending}
                  onSelect={() => detach.mutate({ ...key, docId: doc.docId })}
                >
                  Detach from room
                </MenuItem>
              </RowMenu>
            ) : (
              <span className="w-7" />
            )}
          </Row>
        ))}
      </Rows>
      <RoomDocPicker
        usage={usage}
        trigger={
          <Button size="sm" className={DASHED}>
            + Attach doc
          </Button>
        }
      />
      <Problem of={error ?? detach.error} />
    </Section>
  );
}

/**
 * Holds the open state itself, rather than leaving it to the popover, because a successful
 * attachment must be able to close it from inside.
 */
function RoomDocPicker({ usage, trigger }: { usage: Usage; trigger: ReactNode }) {
  const [open, setOpen] = useState(false);
  return (
    <Popover label="Attach a document" className="w-88" {...{ trigger, open }} onOpenChange={setOpen}>
      <Candidates usage={usage} onAttached={() => setOpen(false)} />
    </Popover>
  );
}

function Candidates({ usage, onAttached }: { usage: Usage; onAttached: () => void }) {
  const { key, workspaceId } = useRoom();
  const refresh = useRefreshRoom();
  const [query, setQuery] = useState('');
  // The query text is part of the cache key, so each new text is a separate fetch.
  // keepPreviousData leaves the former results on screen in the meantime; without it the list
  // would empty at every keystroke.
  const { data, error } = api.programs.roomDocCandidates.useQuery(
    { ...key, query },
    { ...FRESH, placeholderData: keepPreviousData },
  );
  // Needed only to name the other room that a document belongs to, so its loading and its errors
  // are not shown.
  const programs = api.programs.list.useQuery({ workspaceId }).data;
  // Success closes the popover, while a failure keeps it open with the error visible. The refresh
  // follows in both cases, since a refusal may mean that the candidate's status has changed.
  const attach = api.programs.attachRoomDoc.useMutation({ onSuccess: onAttached, onSettled: refresh });

  // Returns why a document cannot be attached, or undefined if it can. The result disables the
  // button and also replaces the folder name as the second line.
  function reasonOf({ status, otherProgramId }: NonNullable<typeof data>[number]) {
    // Must come before the lookup in REASONS. With usage 'context', status 'context' gives
    // "Already in this room", while status 'instruction' falls through to "An instruction in this
    // room". With usage 'instruction' it is the other way round.
    if (status === usage) return HERE;
    if (status !== 'other_room') return REASONS[status];
    // Says "In another room" when the list of rooms has not arrived or does not contain that id.
    return `In ${programs?.find(({ id }) => id === otherProgramId)?.roomHandle ?? 'another room'}`;
  }
  return (
    <div className="space-y-2">
      <SearchField label="Search Knowledge" size="sm" value={query} onChange={setQuery} />
      {/* The dialog behind it keeps the wheel from everything outside itself. */}
      <div className="max-h-56 overflow-y-auto" onWheel={(event) => event.stopPropagation()}>
        {data?.map((doc) => {
          const reason = reasonOf(doc);
          // Only a document already in this list gets the check mark; those blocked for another
          // reason keep the file icon and are told apart by their text.
          const Mark = reason === HERE ? Check : FileText;
          return (
            <button
              key={doc.docId}
              type="button"
              disabled={reason !== undefined || attach.isPending}
              className="flex w-full items-center gap-2.5 rounded-2 px-2 py-1.5 text-left -outline-offset-2 enabled:hover:bg-hover disabled:opacity-60"
              onClick={() => attach.mutate({ ...key, docId: doc.docId, usage })}
            >
              <Mark className="text-ink-3" />
              <span className="min-w-0">
                <span className="block truncate font-medium">{doc.title}</span>
                <span className="block truncate text-small text-ink-2">{reason ?? doc.folder}</span>
              </span>
            </button>
          );
        })}
      </div>
      {data?.length === 0 && (
        <Note>
          {query ? 'No document has that in its title.' : 'Documents that you add to Knowledge appear here.'}
        </Note>
      )}
      <Problem of={error ?? attach.error} />
    </div>
  );
}
