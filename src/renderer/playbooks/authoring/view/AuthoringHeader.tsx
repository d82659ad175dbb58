/*
 * Draws the strip above the authoring screen: the way back, the title with its rename field, the
 * button that starts the plan over, and pills for syncing and approval policy. Renaming and
 * rethinking both send the revision that was on screen as expectedRevision, then refresh the read
 * model whatever the outcome. TitleField keeps the typed text to itself and reports once, and
 * finishRenaming decides whether there is anything to save.
 */
import { ArrowLeft, Pencil, RotateCcw, ShieldCheck } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { TopStrip } from '#renderer/shell/TopStrip.tsx';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { OPEN_STATES } from '#shared/schemas/authoringSession.ts';
import { pickAuthoringPlaybookHeaderTitle } from '#shared/schemas/playbookTitle.ts';
import type { Authoring } from '../session/useAuthoringSession.ts';

/**
 * Keyed by the session's intendedApprovalPolicy.
 */
const POLICIES = { interactive: 'Asks before it acts', unattended: 'Runs unattended' };

export function AuthoringHeader({ authoring }: { authoring: Authoring }) {
  const { ids, session, revision, syncPending, graphRecomputing } = authoring;
  const navigate = useNavigate();
  const utils = api.useUtils();
  const [isRenaming, setRenaming] = useState(false);
  // Derived from the session and not kept in state, so a new name appears here once the read model
  // has been refreshed.
  const title = pickAuthoringPlaybookHeaderTitle(session.intent);
  const isOpen = OPEN_STATES.includes(session.state);

  // Leaving hangs on onSettled and not on success, so a touch that fails does not keep the owner
  // on this screen.
  const touch = api.authoring.touch.useMutation({
    onSettled() {
      // The list is marked stale before the navigation, so that it does not go on showing what it
      // held before this visit.
      void utils.authoring.list.invalidate();
      toast.info('Progress is saved automatically.', {
        description: isOpen ? 'Pick it up again under Workflows, "In progress".' : undefined,
      });
      void navigate('/playbooks');
    },
  });
  const rename = api.authoring.updatePlaybookDisplayTitle.useMutation({
    // An error with an empty message falls back to the fixed text.
    onError: ({ message }) => void toast.error(message || 'Could not update workflow name'),
    onSettled: authoring.invalidateReadModel,
  });
  // A cancelled edit calls this without text. The default then makes the text equal to the title,
  // and the check below returns before anything is sent. Blank input ends the same way, and so
  // does a change of outer spaces: "Plan A " trims to "Plan A".
  function finishRenaming(text = title): void {
    setRenaming(false);
    const playbookDisplayTitle = text.trim();
    if (!playbookDisplayTitle || playbookDisplayTitle === title.trim()) return;
    rename.mutate({ ...ids, playbookDisplayTitle, expectedRevision: revision });
  }

  return (
    <TopStrip className="gap-1.5 pr-4 pl-3">
      <IconButton
        icon={ArrowLeft}
        label="Back to Workflows"
        tooltipSide="bottom"
        disabled={touch.isPending}
        onClick={() => touch.mutate(ids)}
      />
      <h1 title={title} className={isRenaming ? 'sr-only' : 'min-w-0 truncate text-head'}>
        {title}
      </h1>
      {isRenaming && <TitleField title={title} onDone={finishRenaming} />}
      {!isRenaming && isOpen && (
        <IconButton
          icon={Pencil}
          label="Edit workflow name"
          tooltipSide="bottom"
          disabled={touch.isPending}
          pending={rename.isPending}
          onClick={() => setRenaming(true)}
        />
      )}
      {!isRenaming && isOpen && authoring.steps.some(({ state }) => state !== 'demoted') && (
        <Rethink authoring={authoring} />
      )}
      <span className="ml-auto flex gap-1.5">
        {(syncPending || graphRecomputing) && <SyncingPill />}
        <Pill className="border border-line-2">
          {session.intendedApprovalPolicy === 'interactive' && <ShieldCheck />}
          {POLICIES[session.intendedApprovalPolicy]}
        </Pill>
      </span>
    </TopStrip>
  );
}

/** Clears the steps, so that the planner can draft others for the same goal. */
function Rethink({ authoring: { ids, revision, invalidateReadModel } }: { authoring: Authoring }) {
  const [isAsking, setAsking] = useState(false);
  const rethink = api.authoring.rethinkPlan.useMutation({
    onError: toastError,
    // Runs after success and failure alike: the dialog closes in both cases, and a failure has its
    // toast from onError.
    onSettled() {
      setAsking(false);
      // The promise is returned so that the mutation counts as pending until the refresh is
      // through.
      return invalidateReadModel();
    },
  });
  return (
    <>
      <IconButton
        icon={RotateCcw}
        label="Rethink the plan"
        tooltipSide="bottom"
        onClick={() => setAsking(true)}
      />
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setAsking}
        title="Start the plan over?"
        description="All steps and their tests are cleared. The goal and the conversation stay: say there what should be different, and the planner drafts new steps."
        confirmLabel="Clear the steps"
        variant="danger"
        pending={rethink.isPending}
        onConfirm={() => rethink.mutate({ ...ids, expectedRevision: revision })}
      />
    </>
  );
}

const SyncingPill = () => (
  <Pill role="status">
    <Spinner />
    Syncing…
  </Pill>
);

/** Ends once: with the new text, or without one when it is cancelled. */
function TitleField({ title, onDone }: { title: string; onDone: (text?: string) => void }) {
  // The field is mounted only while renaming, so each edit starts from the current title, and a
  // title that changes meanwhile does not overwrite what was typed.
  const [text, setText] = useState(title);
  const field = useRef<HTMLInputElement>(null);
  const cancel = useRef<HTMLButtonElement>(null);
  // A ref, because it must hold at once and not from the next render. Ending the edit removes the
  // field, and a blur that follows would call end again; after Escape, that second call would save
  // the very text that was cancelled.
  const hasEnded = useRef(false);
  // Runs once on mount. With the old name selected, typing replaces it.
  useEffect(() => {
    field.current?.focus();
    field.current?.select();
  }, []);
  function end(typed?: string): void {
    if (hasEnded.current) return;
    hasEnded.current = true;
    onDone(typed);
  }
  // Focus may move between the field and Cancel without ending the edit, and leaving both saves
  // the text. Preventing the default on mouse down keeps the focus in the field, so a click on
  // Cancel does not count as leaving.
  return (
    <>
      <Input
        ref={field}
        aria-label="Workflow name"
        className="max-w-96"
        value={text}
        onChange={(event) => setText(event.target.value)}
        onBlur={({ relatedTarget }) => relatedTarget !== cancel.current && end(text)}
        onKeyDown={({ key, nativeEvent }) => {
          // While an input method is composing, Enter confirms the characters and must not end the
          // edit.
          if (key === 'Enter' && !nativeEvent.isComposing) end(text);
          if (key === 'Escape') end();
        }}
      />
      <Button
        ref={cancel}
        size="sm"
        variant="quiet"
        onMouseDown={(event) => event.preventDefault()}
        onBlur={({ relatedTarget }) => relatedTarget !== field.current && end(text)}
        onClick={() => end()}
      >
        Cancel
      </Button>
    </>
  );
}
