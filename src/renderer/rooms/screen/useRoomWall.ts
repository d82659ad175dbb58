/*
 * Holds whether the wall is open, which tab it shows and which object it peeks at, and keeps these
 * in step with the address. Choices of the owner and new documents from the agent go through
 * `show`, which sets the state and writes the parameters. A change of address comes back through
 * `followAddress`, which sets the state from them. The time of the owner's last action decides
 * whether a new document may take over the wall.
 */
import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useSearchParams } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { tabId, type ProgramRoomRequest } from '#shared/rooms/index.ts';
import { parseTabId } from '../wall/wallTabs.ts';
import type { Room, RoomWall } from './roomContext.ts';

interface WallInput extends Pick<Room, 'key' | 'flags'> {
  /** Undefined until they have been read since the screen was opened. */
  requests: readonly ProgramRoomRequest[] | undefined;
  /**
   * Undefined means not read yet, which `followAddress` tells apart from an empty list.
   */
  pinned: readonly { id: string }[] | undefined;
  hasChannels: boolean | undefined;
  /** There is room for it beside the conversation. */
  startsOpen: boolean;
}

const FIXED_TABS = new Set(['queue', 'documents', 'activity']);

/**
 * A tab without an object gives undefined, which is how the code below tells fixed tabs from
 * object tabs.
 */
const objectOfTab = (id: string | null) => parseTabId(id ?? '')?.params.ref;

/** Changes some parameters of the address, in place. Several changes in one step add up. */
export function useParamWriter() {
  const [params, setParams] = useSearchParams();
  // The parameters of the hook stay old until the next render. Two writes in one step, say `wall`
  // and then `panel`, would both start from them and the second would undo the first, so each
  // write starts from this ref and updates it at once.
  const latest = useRef(params);
  useEffect(() => void (latest.current = params), [params]);
  return (changes: Record<string, string | undefined>): void => {
    const next = new URLSearchParams(latest.current);
    for (const [name, value] of Object.entries(changes)) {
      if (value === undefined) next.delete(name);
      else next.set(name, value);
    }
    if (next.toString() === latest.current.toString()) return;
    latest.current = next;
    setParams(next, { replace: true });
  };
}

/** Which tab the wall shows. The address follows it, so that a reload finds it again. */
export function useRoomWall({ key, flags, requests, pinned, hasChannels, startsOpen }: WallInput): RoomWall {
  const utils = api.useUtils();
  const queryClient = useQueryClient();
  const [params] = useSearchParams();
  const writeParams = useParamWriter();
  const [isOpen, setOpen] = useState(startsOpen);
  // The wall closes when the window gets too narrow for both, and comes back with the space.
  const [hadSpace, setHadSpace] = useState(startsOpen);
  // Set during render, so React renders again before the narrow layout is painted. `hadSpace` has
  // to change in the same branch, or this would repeat without end. In between, the owner's own
  // opening and closing stands.
  if (hadSpace !== startsOpen) {
    setHadSpace(startsOpen);
    setOpen(startsOpen);
  }
  const [tab, setTab] = useState('queue');
  const [peek, setPeek] = useState<RoomWall['peek']>();
  const [activityRunId, setActivityRunId] = useState<string>();
  const lastOwnerAction = useRef(0);
  // Also false while the pins are unknown.
  const isPinned = (id: string) => pinned?.some((known) => known.id === id) ?? false;
  const unpin = api.programs.unpinWallTab.useMutation({
    onSuccess: () => utils.programs.roomExtras.invalidate(key),
    onError: toastError,
  });

  // An object tab that is not pinned sets `peek` to its id, and a pinned one removes it. A fixed
  // tab leaves it alone, so after peeking at an object the queue can be shown with the peek still
  // there. `more` comes last and can override this.
  function show(id: string, origin: 'user' | 'agent', more: Record<string, undefined> = {}) {
    const ref = objectOfTab(id);
    const peeks = ref && !isPinned(id);
    if (peeks) setPeek({ ref, origin });
    if (origin === 'user') lastOwnerAction.current = Date.now();
    setTab(id);
    setOpen(true);
    if (flags.wallTabs) writeParams({ wall: id, ...(ref && { peek: peeks ? id : undefined }), ...more });
  }

  const [wanted, peeked] = [params.get('wall'), params.get('peek')];
  const hasOpened = useRef(false);
  const followAddress = useEffectEvent(() => {
    if (!flags.wallTabs) return;
    // Knowledge is a panel and not a tab. Marking the wall as opened first keeps the rewritten
    // address, now naming the queue, from opening it.
    if (wanted === 'knowledge') {
      hasOpened.current = true;
      writeParams({ wall: 'queue', panel: 'knowledge' });
      return;
    }
    // An object named by `wall` alone becomes a peek only once the pins are known, or a pinned one
    // would be taken for a peek while they load.
    const ref = objectOfTab(peeked) ?? (pinned && !isPinned(wanted ?? '') ? objectOfTab(wanted) : undefined);
    if (ref && ref.id !== peek?.ref.id) setPeek({ ref, origin: 'user' });
    const id = wanted === 'email' ? 'channels' : (wanted ?? '');
    // An unknown tab changes nothing. Channels have to wait until `hasChannels` is true, and the
    // effect runs again when that changes.
    if (!(id === 'channels' ? hasChannels : FIXED_TABS.has(id) || objectOfTab(id))) return;
    setTab(id);
    if (id !== wanted) writeParams({ wall: id });
    // Only the first valid address opens the wall. Later ones change the tab without reopening
    // what the owner has closed.
    if (!hasOpened.current) setOpen(true);
    hasOpened.current = true;
  });
  // As a boolean this reruns the effect once when the pins arrive, and not for each new array.
  const knowsPins = pinned !== undefined;
  // eslint-disable-next-line react/set-state-in-effect -- the address changes from outside
  useEffect(() => followAddress(), [wanted, peeked, hasChannels, knowsPins]);

  /** The requests whose documents are known. Those from before the screen was opened never take the wall. */
  const seen = useRef<Set<string>>(undefined);
  const noticeDocuments = useEffectEvent((listed: readonly ProgramRoomRequest[]) => {
    seen.current ??= new Set(listed.filter(({ artifact }) => artifact).map(({ id }) => id));
    for (const { id, artifact, acceptedAt } of listed) {
      // A request without a document is not marked as seen, so it is noticed in a later listing
      // when the document is there.
      if (!artifact || seen.current.has(id)) continue;
      seen.current.add(id);
      const ref = { kind: 'artifact', id: artifact.id } as const;
      void queryClient.invalidateQueries({ queryKey: [['programs', 'roomOutputs']] });
      void utils.programs.wallObject.invalidate({ ...key, ref });
      // What counts is when the request was accepted, not when its document came. If the owner
      // picked a tab at 10:05 and the request dates from 10:00, the tab stays; accepted at 10:06,
      // its document takes the wall.
      if (flags.wallTabs && isOpen && lastOwnerAction.current <= Date.parse(acceptedAt)) {
        show(tabId('object', { ref }), 'agent');
      }
    }
  });
  useEffect(() => requests && noticeDocuments(requests), [requests]);

  // Pinned, it has a tab of its own.
  const peekId = peek && tabId('object', { ref: peek.ref });
  const shownPeek = peekId && !isPinned(peekId) ? peek : undefined;
  return {
    isOpen,
    setOpen,
    tab,
    peek: shownPeek,
    activityRunId,
    selectTab: (id) => show(id, 'user'),
    openOnWall: (ref) => show(tabId('object', { ref }), 'user'),
    openActivity(runId) {
      setActivityRunId(runId);
      show('activity', 'user');
    },
    // Closing a tab that is not shown leaves the current one in place. `forgotten` is handed to
    // `show` because the queue, being a fixed tab, would leave the old `peek` in the address, and
    // a reload would bring it back.
    closeWallTab(id) {
      if (isPinned(id)) unpin.mutate({ ...key, id });
      if (id === peekId) setPeek(undefined);
      const forgotten = id === peekId ? { peek: undefined } : undefined;
      if (id === tab) show('queue', 'user', forgotten);
      else if (forgotten) writeParams(forgotten);
    },
  };
}
