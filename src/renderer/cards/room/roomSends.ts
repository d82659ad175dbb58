import { useRef, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import type { ProgramRoomRequest, SubmitRoomRequestInput } from '#shared/rooms/index.ts';

type RoomSendInput = Omit<SubmitRoomRequestInput, 'clientRequestId'>;

/**
 * One client request id for one content, until `forget`: the room takes a request that is sent again after a
 * failure only once.
 */
export function useClientRequestId() {
  const attempt = useRef<{ fingerprint: string; clientRequestId: string }>(undefined);
  return {
    idFor(content: unknown): string {
      const fingerprint = JSON.stringify(content);
      if (attempt.current?.fingerprint !== fingerprint)
        attempt.current = { fingerprint, clientRequestId: crypto.randomUUID() };
      return attempt.current.clientRequestId;
    },
    forget() {
      attempt.current = undefined;
    },
  };
}

/** `send` answers null, and sends nothing, while an earlier send is under way. */
export function useRoomRequestSend() {
  const submit = api.programs.submitRoomRequest.useMutation();
  const attempt = useClientRequestId();
  const busy = useRef(false);
  const [pending, setPending] = useState(false);

  async function send(request: RoomSendInput) {
    if (busy.current) return null;
    // A card has its own lead, whoever is chosen in the composer.
    const { agentId: _agent, modelOverride: _model, ...aboutCard } = request;
    const input = request.target ? aboutCard : request;
    busy.current = true;
    setPending(true);
    try {
      const accepted = await submit.mutateAsync({ ...input, clientRequestId: attempt.idFor(input) });
      attempt.forget();
      return accepted;
    } finally {
      busy.current = false;
      setPending(false);
    }
  }
  return { send, pending };
}

interface CardSendState {
  hasSession: boolean;
  canUseLLM: boolean;
  sending: boolean;
  roomBusy: boolean;
  /** The run of a card's button, which queues behind the room's work. */
  cardAction?: boolean;
}

/** Null to send, "wait" to drop the send silently, else a sentence for the owner. */
export function cardSendRefusal(state: CardSendState): string | null {
  if (!state.hasSession) return 'This room has no conversation yet. Open the room once, then try again.';
  if (!state.canUseLLM) return 'Set up AI first: add an API key or sign in, then try again.';
  if (state.sending) return 'The room is still taking your last request. Try again in a moment.';
  return state.roomBusy && !state.cardAction ? 'wait' : null;
}

/**
 * The request that the stop control acts on: the one at work, else the one that has waited longest. A card that the
 * room has queued by itself may wait for days, for QuickBooks, and keeps nobody from writing meanwhile.
 */
export function roomRunControlRequest<
  Request extends Pick<ProgramRoomRequest, 'state' | 'acceptanceSequence' | 'unasked'>,
>(requests: readonly Request[], { includeStopped = false } = {}): Request | undefined {
  const passed = new Set([
    'completed',
    'failed',
    'cancelled',
    ...(includeStopped ? [] : ['paused', 'interrupted']),
  ]);
  const waits = ({ state }: Request) => Number(state !== 'working');
  return requests
    .filter(({ state, unasked }) => !passed.has(state) && !(unasked && state === 'accepted'))
    .toSorted((a, b) => waits(a) - waits(b) || a.acceptanceSequence - b.acceptanceSequence)[0];
}
