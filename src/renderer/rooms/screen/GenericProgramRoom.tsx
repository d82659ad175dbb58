import { useQueryClient } from '@tanstack/react-query';
import {
  startTransition,
  useEffect,
  useMemo,
  useRef,
  useState,
  type ComponentProps,
  type ComponentType,
} from 'react';
import { useModelAccess } from '#renderer/chat/session/useModelAccess.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { SkipButton } from '#renderer/ui/SkipButton.tsx';
import { useMediaQuery } from '#renderer/ui/useMediaQuery.ts';
import { RoomActionChips, roomActionsOf } from '../composer/RoomActionChips.tsx';
import { RoomComposer } from '../composer/RoomComposer.tsx';
import { roomDraftOf } from '../composer/roomDraft.ts';
import { ProgramStandingLine } from '../composer/StandingLine.tsx';
import { isSettledRequest } from '../conversation/requestStates.ts';
import type { RowHost } from '../conversation/RoomReply.tsx';
import { useRoomConversation } from '../conversation/useRoomConversation.ts';
import { RoomDetails } from '../details/RoomDetails.tsx';
import { useRoomSetupStart } from '../setup/useRoomSetupStart.ts';
import { ProgramWall, useHasChannels } from '../wall/ProgramWall.tsx';
import { FirstTaskPanel } from './FirstTaskPanel.tsx';
import { RoomContext, type Room } from './roomContext.ts';
import { RoomHeader } from './RoomHeader.tsx';
import { RoomTimeline } from './RoomTimeline.tsx';
import { useFirstTask } from './useFirstTask.ts';
import { useRoomCards } from './useRoomCards.ts';
import { useRoomFocus } from './useRoomFocus.ts';
import { useRoomSending } from './useRoomSending.ts';
import { useParamWriter, useRoomWall } from './useRoomWall.ts';

const RESULTS_POLL_MS = { working: 3000, idle: 15_000 };
const CHANGED_BY_WORK = [
  'roomResults',
  'roomExtras',
  'roomBudget',
  'workSessions',
  'machinery',
  'roomRunSetup',
  'roomSetupState',
] as const;

export interface RoomParts {
  timeline: ComponentProps<typeof RoomTimeline>;
  composer: ComponentProps<typeof RoomComposer>;
}

/** Arranges a room in another way, below its header. It then decides what stands beside the conversation. */
export type RoomLayout = ComponentType<RoomParts>;

type RoomProps = Pick<Room, 'workspaceId' | 'program' | 'flags' | 'session' | 'view'> & {
  layout?: RoomLayout;
};

/** The conversation, and the wall beside it or, in a narrow window, in its place. The composer always stays. */
export function GenericProgramRoom({
  workspaceId,
  program,
  flags,
  session,
  view,
  layout: Layout,
}: RoomProps) {
  const programId = program.id;
  const [key] = useState({ workspaceId, programId });
  const [draft] = useState(() => roomDraftOf(key));
  const [error, setError] = useState<string>();
  const field = useRef<HTMLTextAreaElement>(null);
  const isWide = useMediaQuery('(min-width: 1100px)');
  const writeParams = useParamWriter();
  const { canUseLLM, lacksModel } = useModelAccess();
  const talk = useRoomConversation(key, session !== undefined);
  const { requests, refresh } = talk;
  useRoomSetupStart(key, session !== undefined && canUseLLM && !program.demo);
  const refetchInterval = RESULTS_POLL_MS[talk.controlled ? 'working' : 'idle'];
  const extras = api.programs.roomExtras.useQuery(key).data;
  const pinned = extras?.wallTabs.flatMap(({ params: { ref } }) => (ref.kind === 'record' ? ref.id : []));
  const [writtenAbout] = useState(() => draft.store.getState().about);
  const { results, showOlder, readCard } = useRoomCards(key, refetchInterval, [
    ...(pinned ?? []),
    ...(writtenAbout ? [writtenAbout] : []),
  ]);
  const moduleActive = api.programs.moduleActive.useQuery(key).data?.active ?? false;
  const isBeingSetUp = api.programs.roomSetupState.useQuery(key).data?.active ?? false;
  const [hasChannels, setHasChannels] = useState<boolean>();
  useRefreshOnProgress(key, talk.isLoaded ? requests : undefined);

  const wall = useRoomWall({
    key,
    flags,
    requests: talk.isCurrent ? requests : undefined,
    pinned: extras?.wallTabs,
    hasChannels,
    startsOpen: isWide && !Layout,
  });
  const wallCoversTalk = wall.isOpen && !isWide;
  const showTalk = () => {
    if (!isWide) wall.setOpen(false);
  };
  const basis = { key, program, session, results, wall, moduleActive, canUseLLM: !lacksModel };
  const focus = useRoomFocus({ ...basis, readCard }, writtenAbout);
  const cardId = focus.card?.id;
  useEffect(() => draft.turnTo(cardId), [draft, cardId]);
  const firstTask = useFirstTask({ ...basis, talk, setError });
  const sending = useRoomSending({
    ...basis,
    talk,
    draft,
    focus,
    setError,
    showTalk,
    offersChoice: flags.sharedChat,
    isSavingSetup: firstTask.isSaving,
  });

  const room: Room = {
    ...basis,
    workspaceId,
    programId,
    view,
    flags,
    requests,
    showOlder,
    refresh,
    requestBusy: sending.requestBusy,
    canSend: sending.canSend,
    sendRoomRequest: sending.sendRoomRequest,
    sendResultAnswers: sending.sendResultAnswers,
    activeItem: focus.activeItem,
    openResult: focus.openResult,
    closeResult() {
      draft.leaveCard();
      focus.closeResult();
    },
    openWork: focus.openWork,
    openAttention: focus.openAttention,
    setDocumentTarget(target) {
      if (target) draft.leaveCard();
      focus.setDocumentTarget(target);
      if (!target) return;
      showTalk();
      requestAnimationFrame(() => field.current?.focus());
    },
    runFirstTask: firstTask.runFirstTask,
    resumeScan: firstTask.resumeScan,
    openDetails: (panel, options) => writeParams({ panel, job: options?.job }),
    openSources() {
      showTalk();
      firstTask.setOpen(true);
    },
    prefill(text) {
      showTalk();
      draft.suggest(text);
      requestAnimationFrame(() => field.current?.focus());
    },
  };

  // The same for all rows and all polls, so that a row is drawn again only when it has changed.
  const latest = useRef(room);
  useEffect(() => void (latest.current = room));
  const host = useMemo(
    (): RowHost => ({
      program,
      workspaceId,
      onSuggestion: (text) => latest.current.prefill(text),
      onOpenArtifact: flags.wallTabs
        ? (id) => latest.current.wall.openOnWall({ kind: 'artifact', id })
        : undefined,
    }),
    [program, workspaceId, flags.wallTabs],
  );

  const timeline = {
    host,
    talk,
    rules: extras?.standingRules,
    panel: firstTask.isOpen && <FirstTaskPanel firstTask={firstTask} />,
  };
  const composer = { draft, field, sending, focus, error, setError, kept: extras?.materials };

  // A program's own list is what its room is opened for.
  const wallWidth = moduleActive && view.WorkPanel ? 'w-[min(46rem,62%)]' : 'w-[min(33rem,46%)]';

  return (
    <RoomContext value={room}>
      <div className="flex h-full min-h-0 flex-col">
        <RoomHeader isWallFixed={Layout !== undefined} />
        {Layout ? (
          <Layout timeline={timeline} composer={composer} />
        ) : (
          <div className="flex min-h-0 flex-1 gap-7 pr-7 pb-4 pl-8">
            <main className="mx-auto flex max-w-224 min-w-0 flex-1 flex-col gap-2">
              <div className={wallCoversTalk ? 'hidden' : 'contents'}>
                <SkipButton label="Go to the message box" onClick={() => field.current?.focus()} />
                <RoomTimeline {...timeline} />
                <ProgramStandingLine />
                {!isBeingSetUp && <RoomActionChips actions={roomActionsOf(program, firstTask)} />}
              </div>
              {wallCoversTalk && <Wall className="flex-1" />}
              {wallCoversTalk && sending.execution?.waitsForOwner && (
                <Button size="sm" className="self-center" onClick={showTalk}>
                  Show what waits for you
                </Button>
              )}
              {view.Actions && <view.Actions />}
              <RoomComposer {...composer} />
            </main>
            {wall.isOpen && isWide && <Wall className={wallWidth} />}
          </div>
        )}
      </div>
      <RoomDetails />
      <ChannelsProbe onKnown={setHasChannels} />
    </RoomContext>
  );
}

const Wall = ({ className }: { className: string }) => (
  <aside aria-label="Wall" className={cn('grid min-h-0 min-w-0 grid-cols-1 grid-rows-1', className)}>
    <ProgramWall />
  </aside>
);

function ChannelsProbe({ onKnown }: { onKnown: (has: boolean | undefined) => void }) {
  const has = useHasChannels();
  // Only an address that names that tab waits for it.
  useEffect(() => startTransition(() => onKnown(has)), [has, onKnown]);
  return null;
}

/** When a request ends or waits, what its work may have changed is read at once, not at some later poll. */
function useRefreshOnProgress(key: Room['key'], requests: Room['requests'] | undefined) {
  const utils = api.useUtils();
  const queryClient = useQueryClient();
  const stand = requests
    ?.filter((request) => request.state !== 'accepted' && request.state !== 'working')
    .map((request) => (isSettledRequest(request) ? request.id : `${request.id}:${request.state}`))
    .join();
  const known = useRef(stand);
  useEffect(() => {
    const hasChanged = known.current !== undefined && known.current !== stand;
    known.current = stand;
    if (!hasChanged) return;
    for (const name of CHANGED_BY_WORK) void utils.programs[name].invalidate(key);
    void queryClient.invalidateQueries({ queryKey: [['home', 'decisionStack']] });
    void queryClient.invalidateQueries({ queryKey: [['programs', 'roomMoments']] });
  }, [stand, key, utils, queryClient]);
}
