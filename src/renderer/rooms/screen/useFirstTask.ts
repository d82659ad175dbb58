/*
 * Starts a room's first task, and repeats or resumes source scans where the program has a work
 * contract. Two queries feed it: the saved setup with its task, source and readiness, and the work
 * sessions, of which the latest may be resumable. Both returned starters end in `run`, which takes
 * one of three routes: a module cycle, a request sent at once under a contract, or a setup saved
 * first and then sent. An accepted request goes to the conversation, which in turn keeps `isBusy`
 * true until that request has settled.
 */
import { useEffect, useState } from 'react';
import { roomField, useUnsentText } from '#renderer/shell/unsentWork.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import {
  firstRunPrompt,
  type FirstRunSource,
  type ProgramWorkContract,
  type ProgramWorkSession,
  type ScanOptions,
} from '#shared/rooms/index.ts';
import { isSettledRequest } from '../conversation/requestStates.ts';
import type { RoomConversation } from '../conversation/useRoomConversation.ts';
import type { Room } from './roomContext.ts';
import { messageOf } from './useRoomSending.ts';

interface SavedScan {
  id: string;
  session: Pick<ProgramWorkSession, 'scanMode' | 'checkpoint' | 'batches'>;
}

interface FirstTask {
  task: string;
  source: FirstRunSource;
  contract: ProgramWorkContract | undefined;
  scanMode?: ScanOptions['scanMode'];
  resume?: SavedScan;
}

/**
 * An exhausted source comes first, since only the committed batches are left to finish. Without a
 * scan mode or scan options the task stands as it is, and otherwise the contract's prompt replaces
 * it. For a new 'full' scan that is `fullPrompt`, an empty line, then: Use “Full source scan” as
 * the Work digest title.
 */
function taskText({ task, contract, scanMode, resume }: FirstTask): string {
  if (resume?.session.checkpoint.sourceExhausted) {
    return 'Finish the saved review from its committed batches without searching the source again.';
  }
  if (!scanMode || !contract?.scanOptions) return task;
  const { fullPrompt, incrementalPrompt } = contract.scanOptions;
  const [prompt, title] =
    scanMode === 'full' ? [fullPrompt, 'Full source scan'] : [incrementalPrompt, 'New since last scan'];
  const then = resume
    ? 'Continue the saved scan from its checkpoint.'
    : `Use “${title}” as the Work digest title.`;
  return `${prompt}\n\n${then}`;
}

function firstTaskObjective(given: FirstTask): string {
  const { source, contract, resume } = given;
  const saved = resume?.session;
  // The mode of the saved scan wins over the given one, so a saved 'full' scan goes on with the
  // full prompt although `resumeScan` passes no mode. A 'bounded' session has no scan prompt of
  // its own and falls back to the given mode.
  const scanMode = saved && saved.scanMode !== 'bounded' ? saved.scanMode : given.scanMode;
  return firstRunPrompt(taskText({ ...given, scanMode }), source, contract, {
    scanMode,
    resumeWorkSessionId: resume?.id,
    resumeCursor: saved?.checkpoint.nextCursor,
    committedBatches: saved?.batches.length,
  });
}

interface FirstTaskInput extends Pick<Room, 'key' | 'program' | 'session' | 'moduleActive' | 'canUseLLM'> {
  talk: RoomConversation;
  setError: (message: string | undefined) => void;
}

/** The room's first task, and for a room that reviews a source its scans. */
export function useFirstTask({
  key,
  program,
  session,
  moduleActive,
  canUseLLM,
  talk,
  setError,
}: FirstTaskInput) {
  const utils = api.useUtils();
  const contract = program.workContract;
  const [isOpen, setOpen] = useState(false);
  const setup = api.programs.roomRunSetup.useQuery(key, { staleTime: 0 }).data;
  const [task, setTask, forgetTask] = useUnsentText(roomField(key, 'first-task'), setup?.task ?? '');
  const sessions = api.programs.workSessions.useQuery(key, { enabled: contract !== undefined }).data;
  const save = api.programs.saveRoomRunSetup.useMutation({
    onSuccess: () => utils.programs.roomRunSetup.invalidate(key),
    onError: (error) => setError(messageOf(error, 'Could not save task. Please retry.')),
  });
  const onError = (error: unknown) => setError(messageOf(error, 'Could not start the room task.'));
  const submit = api.programs.submitRoomRequest.useMutation({
    onSuccess({ request }) {
      talk.rememberAcceptedRequest(request);
      forgetTask(task);
      setOpen(false);
      void talk.refresh();
    },
    onError,
  });
  const cycle = api.programs.runModuleCycle.useMutation({
    onSuccess({ note }) {
      setOpen(false);
      // Why nothing, or not everything, was done.
      setError(note ?? undefined);
      // What it has changed only the program knows.
      return utils.invalidate();
    },
    onError,
  });

  const usesModule = moduleActive && contract !== undefined;
  // Only the first session in the list counts. When that one has ended in another status, an
  // unfinished one further down is not offered.
  const [latest] = sessions ?? [];
  const resumable =
    latest && ['partial', 'interrupted', 'source_error'].includes(latest.session.status) ? latest : undefined;
  // Besides its own three mutations this looks at the requests of the conversation, so a first
  // task or scan that was started before this screen was opened blocks a second one too. Requests
  // of other kinds do not.
  const isBusy =
    save.isPending ||
    submit.isPending ||
    cycle.isPending ||
    talk.requests.some(
      (request) =>
        (request.kind === 'source_review' || request.kind === 'finite_preparation') &&
        !isSettledRequest(request),
    );
  // Whether the task has run is known only once it has ended.
  useEffect(() => {
    // Runs when the screen opens idle, and again whenever `isBusy` falls back to false, so that
    // `hasRun` and with it `hasTask` are read anew.
    if (!isBusy) void utils.programs.roomRunSetup.invalidate(key);
  }, [isBusy, utils, key]);

  function run(scanMode?: ScanOptions['scanMode'], resume?: SavedScan, displayText?: string): void {
    // A module works without the session, the task text and the AI check that the other routes
    // need. Only an explicit false for `sourceReady` holds it back; a setup that is still loading
    // does not.
    if (usesModule) {
      if (setup?.sourceReady === false) setOpen(true);
      else if (!cycle.isPending) cycle.mutate(key);
      return;
    }
    if (!session || !setup || isBusy) return;
    // Nothing is sent without a ready source and a task that is more than spaces. This holds for a
    // resumed scan as well.
    if (!setup.sourceReady || task.trim() === '') {
      setOpen(true);
      return;
    }
    // With AI available this clears the message of an earlier attempt; without it the message
    // stays and nothing is sent.
    setError(canUseLLM ? undefined : `Set up AI to run ${program.name || 'this Program'}.`);
    if (!canUseLLM) return;
    const { source } = setup;
    const start = () =>
      submit.mutate({
        ...key,
        clientRequestId: crypto.randomUUID(),
        kind: contract ? 'source_review' : 'finite_preparation',
        objective: firstTaskObjective({ task: task.trim(), source, contract, scanMode, resume }),
        displayText,
      });
    // Without a contract the source and the owner's text must be stored before the request goes
    // out, so `start` hangs on the success of the save. A failed save sends nothing and only shows
    // its error. The stored text keeps its outer spaces, while the objective is trimmed.
    if (contract) start();
    else save.mutate({ ...key, firstRun: { ...source, originalIntent: task } }, { onSuccess: start });
  }

  return {
    isOpen,
    setOpen,
    task,
    setTask,
    /** It has one that is still to be done. */
    hasTask: Boolean(setup?.task) && !setup?.hasRun,
    isBusy,
    usesModule,
    isSaving: save.isPending,
    sourceReady: setup?.sourceReady ?? false,
    canResume: resumable !== undefined,
    runFirstTask: (scanMode?: ScanOptions['scanMode'], displayText?: string) =>
      run(scanMode, undefined, displayText),
    resumeScan: (displayText?: string) => resumable && run(undefined, resumable, displayText),
  };
}

export type RoomFirstTask = ReturnType<typeof useFirstTask>;
