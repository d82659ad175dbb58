/*
 * Shows workflows still being drafted, as cards or as table rows, and supplies the menu that
 * continues, runs or discards one. The caller calls useSetupActions once, passes its menuOf to the
 * cards or rows and places its dialogs once, so a single dialog serves the whole list. A row spans
 * the first three columns of the saved workflows' table, which puts its state under the last-run
 * heading and its menu under the actions.
 */
import { ArrowRight, Ellipsis, Play, Trash2 } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { Link, useNavigate } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Menu, MenuItem, MenuSeparator } from '#renderer/ui/Menu.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { RelativeTime } from '#renderer/ui/RelativeTime.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { Td } from '#renderer/ui/Table.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import { pickAuthoringPlaybookHeaderTitle, pickIntentDisplayGoal } from '#shared/schemas/playbookTitle.ts';
import { draftPath } from '../authoring/draftPlacement.ts';
import { useDraftRun } from '../authoring/useDraftRun.tsx';
import { PlaybookAvatar } from '../PlaybookAvatar.tsx';

/** A workflow that is being drafted. */
export type Setup = Pick<AuthoringSession, 'id' | 'state' | 'intent' | 'lastActivityAt'>;

interface SetupsProps {
  sessions: readonly Setup[];
  menuOf: (setup: Setup) => ReactNode;
}

/** The menu of a setup. The caller places the dialogs. */
export function useSetupActions(workspaceId: string) {
  const navigate = useNavigate();
  const { authoring } = api.useUtils();
  const run = useDraftRun(workspaceId);
  // The id of the setup whose discarding awaits confirmation; undefined means that no such dialog
  // is open.
  const [doomed, setDoomed] = useState<string>();
  const discard = api.authoring.abandon.useMutation({
    onError: toastError,
    // Runs after success and failure alike. The dialog closes only once the refreshed list is in,
    // so a discarded setup is gone by the time it disappears. Returning the promise keeps the
    // mutation pending meanwhile. After a failure the dialog closes too, and the toast tells why.
    onSettled: () => authoring.list.invalidate().then(() => setDoomed(undefined)),
  });
  return {
    // Just the menu of the setup being started is locked, but "Run now" is disabled in all menus
    // until that start is over, so two drafts can't be started at once. The trigger is positioned
    // to lie above the stretched link. Discarding here only records the id; the mutation waits for
    // the confirmation.
    menuOf: ({ id }: Setup) => (
      <Menu
        align="end"
        trigger={
          <IconButton
            icon={Ellipsis}
            label="In-progress setup actions"
            className="relative"
            pending={run.busyId === id}
            disabled={run.busyId === id}
          />
        }
      >
        <MenuItem icon={ArrowRight} onSelect={() => void navigate(draftPath(id))}>
          Continue setup
        </MenuItem>
        <MenuItem icon={Play} disabled={run.busyId !== null} onSelect={() => run.handleRunNow(id)}>
          Run now
        </MenuItem>
        <MenuSeparator />
        <MenuItem icon={Trash2} destructive onSelect={() => setDoomed(id)}>
          Discard setup
        </MenuItem>
      </Menu>
    ),
    dialogs: doomed ? (
      <ConfirmDialog
        open
        onOpenChange={() => setDoomed(undefined)}
        title="Discard this in-progress setup?"
        description="It will disappear from this list. Your chat history is kept."
        confirmLabel="Discard setup"
        variant="danger"
        pending={discard.isPending}
        onConfirm={() =>
          discard.mutate({
            workspaceId,
            authoringSessionId: doomed,
            reason: 'user discarded from playbooks list',
          })
        }
      />
    ) : (
      run.dialogs
    ),
  };
}

/**
 * Uses the same grid columns as the saved workflows' cards, so the two groups line up when drawn
 * one below the other.
 */
export const AuthoringSessionCards = ({ sessions, menuOf }: SetupsProps) => (
  <div className="grid grid-cols-[repeat(auto-fill,minmax(18rem,1fr))] gap-3">
    {sessions.map((setup) => (
      <Sheet
        key={setup.id}
        data-row
        className="flex flex-col justify-between gap-3 p-4 text-ui hover:bg-hover"
      >
        <div className="flex items-center justify-between gap-2">
          <Name {...setup} />
          {menuOf(setup)}
        </div>
        <State {...setup} />
      </Sheet>
    ))}
  </div>
);

/** For the table of the saved workflows. */
export const SetupRows = ({ sessions, menuOf }: SetupsProps) =>
  sessions.map((setup) => (
    <tr key={setup.id} className="relative hover:bg-hover">
      <Td colSpan={3}>
        <Name {...setup} />
      </Td>
      <Td>
        <State {...setup} />
      </Td>
      <Td className="pl-0 text-right last:pr-2">{menuOf(setup)}</Td>
    </tr>
  ));

/** Stretched over its card or row, which opens as a whole. */
function Name({ id, intent }: Setup) {
  const title = pickAuthoringPlaybookHeaderTitle(intent);
  // Trimmed so that a goal of mere spaces counts as none. The line is also dropped when it would
  // repeat the title.
  const goal = pickIntentDisplayGoal(intent).trim();
  return (
    <div className="flex min-w-0 items-center gap-2.5">
      <PlaybookAvatar name={title} size="sm" />
      <div className="min-w-0">
        <Link
          to={draftPath(id)}
          title={title}
          className="block rounded-1 font-semibold after:absolute after:inset-0"
        >
          <span className="line-clamp-1 wrap-anywhere">{title}</span>
        </Link>
        {goal && goal !== title && <p className="line-clamp-1 text-small wrap-anywhere text-ink-2">{goal}</p>}
      </div>
    </div>
  );
}

/**
 * Only 'ready' gets its own pill; each other state reads as in progress. The time is that of the
 * last activity, not of the setup's creation.
 */
const State = ({ state, lastActivityAt }: Setup) => (
  <span className="flex flex-wrap items-center gap-x-2 text-small text-ink-2">
    {state === 'ready' ? <Pill tone="done">Ready</Pill> : <Pill>In progress</Pill>}
    <RelativeTime iso={lastActivityAt} />
  </span>
);
