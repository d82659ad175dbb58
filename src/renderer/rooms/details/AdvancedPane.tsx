/*
 * Shows a room's monthly budget, usage and tools, and offers the ways to end it. Budget turns
 * typed text into a limit or into none. Endings archives at once but sends starting over and
 * removal through ConfirmEnding, which first counts what would be lost. Archiving and removal
 * share useLeaveRoom and record the place on screen when they start, so their success handler can
 * tell whether the owner is still there.
 */
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { RoomArmSummaryLine } from '#renderer/agents/usage/summaryLines.tsx';
import { counted } from '#renderer/connections/queries.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { shownPlace } from '#renderer/shell/shownPlaces.ts';
import { forgetCardEdits, forgetUnsentOfRoom } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { useCommittedText } from '#renderer/ui/useCommittedText.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import type { ProgramRoomBudget } from '#shared/rooms/index.ts';
import { useRoom } from '../screen/roomContext.ts';
import { useRefreshRoom } from '../setup/useRefreshRoom.ts';
import {
  DangerButton,
  DangerRow,
  FRESH,
  PaneLoading,
  Problem,
  Row,
  Rows,
  SaveStatus,
  Section,
} from './paneParts.tsx';
import { RoomTools } from './RoomTools.tsx';

/**
 * Translates the status names of a mutation into the ones SaveStatus takes.
 */
const SAVE_STATES = { idle: 'idle', pending: 'saving', success: 'saved', error: 'error' } as const;
/**
 * Rounds to at most two decimals and groups thousands with commas, so 1234.567 reads 1,234.57.
 */
const credits = (amount: number) => amount.toLocaleString('en-US', { maximumFractionDigits: 2 });

export function AdvancedPane() {
  const { key, session } = useRoom();
  // Without a session the query stays disabled. It then counts as not loading, so the pane shows
  // neither a budget nor a loading state.
  const budget = api.programs.roomBudget.useQuery(key, { ...FRESH, enabled: session !== undefined });
  return (
    <>
      {budget.data && <Budget budget={budget.data} />}
      <RoomArmSummaryLine {...key} />
      {budget.isLoading && <PaneLoading />}
      <Problem of={budget.error} />
      <RoomTools />
      <Endings />
    </>
  );
}

function Budget({ budget }: { budget: ProgramRoomBudget }) {
  const { key } = useRoom();
  const { monthlyLimitCredits: limit, spentCredits, reservedCredits } = budget;
  const [isUnreadable, setUnreadable] = useState(false);
  const save = api.programs.setRoomBudget.useMutation({ onSuccess: useRefreshRoom() });
  // A null limit is shown as an empty field, and an empty field is sent back as null. Zero is a
  // real limit and stays distinct: it is shown as '0', and the text '0' is sent as the number 0.
  const { field } = useCommittedText(limit === null ? '' : String(limit), (text) => {
    // What is no number would arrive as "no limit", and "2,5" must not become 25.
    const isNumber = /^(?:\d+|\d{1,3}(?:,\d{3})+)(?:\.\d+)?$/.test(text);
    // Commas are accepted only as thousands separators. '1,250.5' passes and is sent as 1250.5,
    // while '2,5', '-3' and '1e3' show the hint and send nothing, leaving the stored limit as it
    // was.
    setUnreadable(text !== '' && !isNumber);
    if (text === '' || isNumber)
      save
        .mutateAsync({ ...key, monthlyLimitCredits: text ? Number(text.replaceAll(',', '')) : null })
        .catch(toastError);
  });
  return (
    <Rows>
      <Row
        title={<label htmlFor="room-budget">Monthly budget</label>}
        hint={
          <>
            <p>
              {credits(spentCredits)}
              {limit !== null && ` of ${credits(limit)}`} credits used this month
              {reservedCredits > 0 && `, and ${credits(reservedCredits)} held for work under way`}.
            </p>
            <p className="text-small">Work pauses when it is used up. Empty means no limit.</p>
          </>
        }
        below={<Problem of={isUnreadable ? 'Give the budget as a number, such as 250.' : null} />}
      >
        <SaveStatus state={isUnreadable ? 'idle' : SAVE_STATES[save.status]} />
        <Input
          id="room-budget"
          inputMode="decimal"
          placeholder="No limit"
          className="w-24 text-right"
          {...field}
        />
        <span className="text-ink-2">credits</span>
      </Row>
    </Rows>
  );
}

/**
 * The wording that depends on the chosen ending. Its keys are also the type of the ending, so a
 * new one needs an entry here and handling in ConfirmEnding, which treats whatever is not 'remove'
 * as a reset.
 */
const ENDINGS = {
  reset: {
    label: 'Start over',
    stays:
      'What you have shared with all rooms, and the goal, guardrails, crew, sources, standing jobs, kept files, standing approvals and what was spent this month.',
  },
  remove: {
    label: 'Remove room',
    stays:
      'What you have shared with all rooms, its agents and documents, your connections, and your own workflows and knowledge.',
  },
};

function Endings() {
  const { key, program } = useRoom();
  const leave = useLeaveRoom();
  const [asked, setAsked] = useState<keyof typeof ENDINGS>();
  const archive = api.programs.setProgramArchived.useMutation({
    onMutate: shownPlace,
    // The third argument is what onMutate returned, here the place that was on screen when
    // archiving began.
    onSuccess: (_done, _sent, place) => leave(`${program.name} was archived.`, place),
  });
  // A room that came from packs is not offered archiving, only starting over and removal.
  const isReadyMade = program.contributingPackIds.length > 0;
  return (
    <Section title="Archive or remove">
      <Rows>
        {!isReadyMade && (
          <Row
            title="Archive this room"
            hint="It stops working and leaves your list. Everything is kept, and you can restore it."
            below={<Problem of={archive.error} />}
          >
            <Button
              size="sm"
              pending={archive.isPending}
              onClick={() => archive.mutate({ ...key, archived: true })}
            >
              Archive
            </Button>
          </Row>
        )}
        <DangerRow
          title="Start over"
          hint="Deletes the conversation and the work so far. The room stays set up."
        >
          <DangerButton onClick={() => setAsked('reset')}>Start over…</DangerButton>
        </DangerRow>
        <DangerRow
          title="Remove this room"
          hint="Deletes the room with its work and its schedules, for good."
        >
          <DangerButton onClick={() => setAsked('remove')}>Remove…</DangerButton>
        </DangerRow>
      </Rows>
      {asked && <ConfirmEnding ending={asked} onClose={() => setAsked(undefined)} />}
    </Section>
  );
}

/** The screen goes first, so that it asks nothing more about a room that is gone. */
function useLeaveRoom() {
  const navigate = useNavigate();
  const utils = api.useUtils();
  return async (message: string, place: string) => {
    // Navigates only if the owner is still where the action began; someone who has moved on in the
    // meantime is not pulled away. Replacing the history entry keeps Back from returning to the
    // room that was left.
    if (place === shownPlace()) await navigate('/programs', { replace: true });
    toast.success(message);
    // Runs after the navigation has been awaited. Invalidating earlier would make the room's
    // mounted queries fetch again for a room that may no longer exist.
    void utils.invalidate();
  };
}

function ConfirmEnding({ ending, onClose }: { ending: keyof typeof ENDINGS; onClose: () => void }) {
  const { key, program } = useRoom();
  const utils = api.useUtils();
  const leave = useLeaveRoom();
  // With a gcTime of zero the counts are dropped once the dialog closes, so opening it again does
  // not start from an old inventory.
  const { data: held, error } = api.programs.roomInventory.useQuery(key, { ...FRESH, gcTime: 0 });
  const reset = api.programs.resetRoom.useMutation({
    // Card edits are forgotten first, since the cards they belong to are gone. The dialog then
    // stays pending until the refetch is done and closes over a room that already shows its new
    // state.
    onSuccess() {
      forgetCardEdits(key);
      return utils.invalidate().then(onClose);
    },
    // Reads the inventory again after a failure, because work may have started since it was
    // counted. The dialog can then show the warning about running work, and the next confirmation
    // sends cancelActive to match.
    onError: () => utils.programs.roomInventory.invalidate(key),
  });
  const remove = api.programs.removeRoom.useMutation({
    onMutate: shownPlace,
    onSuccess(_done, _sent, place) {
      // Unlike a reset, a removal drops the unsent text of the whole room before leaving it.
      forgetUnsentOfRoom(key);
      return leave(`${program.name} was removed.`, place);
    },
  });
  const isRemoval = ending === 'remove';
  // The mutation of the chosen ending drives the pending state, the error and the lock on closing:
  // while it runs, the dialog ignores attempts to dismiss it.
  const call = isRemoval ? remove : reset;
  // Stays undefined until the inventory arrives, which shows 'Counting…'. Entries that do not
  // apply become false and are filtered out before joining. A reset of a room without cards or
  // runs reads 'The conversation, pinned tabs, saved work and standing rules.'
  const goes = held && [
    'The conversation',
    held.results > 0 && counted(held.results, 'card'),
    held.runs > 0 && counted(held.runs, 'run'),
    isRemoval && held.responsibilities > 0 && counted(held.responsibilities, 'standing job'),
    isRemoval && program.contributingPackIds.length > 0 && 'the workflows that came with it',
    isRemoval && 'its goal, guardrails, schedules and email address',
    'pinned tabs, saved work and standing rules',
  ];
  // Confirming is disabled until the counts are there, so nobody agrees to a deletion before
  // seeing what it takes.
  return (
    <ConfirmDialog
      open
      onOpenChange={() => call.isPending || onClose()}
      variant="danger"
      title={isRemoval ? `Remove ${program.name}?` : `Start ${program.name} over?`}
      description="This cannot be undone."
      confirmLabel={ENDINGS[ending].label}
      pending={call.isPending}
      disabled={!held}
      // Only work that the owner was told of is stopped.
      onConfirm={() =>
        isRemoval ? remove.mutate(key) : reset.mutate({ ...key, cancelActive: Boolean(held?.activeRuns) })
      }
    >
      <div className="mt-3 space-y-2 text-ui">
        <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-2">
          <dt className="font-semibold">Goes</dt>
          <dd>{goes ? `${goes.filter(Boolean).join(', ')}.` : 'Counting…'}</dd>
          <dt className="font-semibold">Stays</dt>
          <dd>{ENDINGS[ending].stays}</dd>
        </dl>
        {held && held.activeRuns > 0 && (
          <p className="text-needs-ink">The room is working now. That work will be stopped.</p>
        )}
        <Problem of={call.error ?? error} />
      </div>
    </ConfirmDialog>
  );
}
