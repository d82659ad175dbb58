/*
 * Searches emails by sender or subject as the owner types and says for each hit where it went. The
 * typed text is trimmed into the query, which asks nothing until it is long enough. The answer
 * then shows either the server's message, when no row was found, or a list that scrolls by itself.
 */
import { X } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { dayLabel } from '#renderer/cards/senders/senderDisplay.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { SearchField } from '#renderer/ui/SearchField.tsx';
import { inboxLookupWhere } from '#shared/inbox/index.ts';

/**
 * Counted after trimming, so “ a ” has one character and asks nothing.
 */
const LEAST_CHARS = 2;

/** Tells where a mail went. `beside` stands at the end of the field's row. */
export function InboxLookupBox({ workspaceId, beside }: { workspaceId: string; beside?: ReactNode }) {
  const [text, setText] = useState('');
  // The trimmed query, not the raw text, is the key of the request: a space typed at the end does
  // not start another search.
  const query = text.trim();
  const enabled = query.length >= LEAST_CHARS;
  // A stale time of 0 lets a repeated search show its cached rows and still ask again, as mail may
  // have moved in the meantime.
  const { data } = api.inbox.lookup.useQuery({ workspaceId, query }, { enabled, staleTime: 0 });
  // `enabled` is tested again in the drawing, so no answer shows once the text is too short. The
  // status paragraph stays in the page even when empty, because screen readers announce changes in
  // a live region more reliably than a region that has just appeared.
  return (
    <div>
      <div className="flex gap-1.5">
        <div className="relative flex-1 [&_input]:pr-8">
          <SearchField
            size="sm"
            label="Find an email"
            placeholder="Find an email by sender or subject"
            value={text}
            onChange={setText}
          />
          {text && (
            <IconButton
              icon={X}
              label="Clear"
              className="absolute top-0 right-0"
              onClick={() => setText('')}
            />
          )}
        </div>
        {beside}
      </div>
      <p role="status" className="py-2 text-ui text-ink-2 empty:hidden">
        {enabled && data?.rows.length === 0 && data.message}
      </p>
      {enabled && data && data.rows.length > 0 && (
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the keyboard scrolls it
        <ul
          tabIndex={0}
          aria-label="Emails found"
          className="mt-1 max-h-[36vh] divide-y divide-line overflow-y-auto border-b border-line"
        >
          {data.rows.map((row) => (
            <li key={row.rowId} className="py-2 text-ui">
              <p title={row.subject ?? undefined} className="truncate font-medium">
                {row.subject || '(no subject)'}
              </p>
              <p className="text-small wrap-anywhere text-ink-3">
                {[row.sender, dayLabel(row.receivedAt)].filter(Boolean).join(' · ')}
              </p>
              <p className="text-ink-2">{inboxLookupWhere(row)}</p>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
