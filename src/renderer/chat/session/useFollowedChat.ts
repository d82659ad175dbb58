import { useEffect, useEffectEvent } from 'react';
import type { StoreApi } from 'zustand';
import { api } from '#renderer/shell/procedures/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { followChat } from './followChat.ts';
import { applyAgentEvent, initialLiveTurn, replayTurn, type GatePanel, type LiveTurn } from './liveTurn.ts';

interface FollowedChat {
  sessionId: string | null;
  live: StoreApi<LiveTurn>;
  /** Only what waits for the owner: the screen around shows the turn itself. */
  gatesOnly: boolean;
  /** True when the panel was answered without the owner. */
  answersItself: (panel: GatePanel) => boolean;
  onTurnEnd: (sessionId: string) => void;
}

/** Keeps the live turn of the chat that is shown, from the moment it is shown. */
export function useFollowedChat({ sessionId, live, gatesOnly, answersItself, onTurnEnd }: FollowedChat) {
  const { client } = api.useUtils();

  const update = useEffectEvent((next: LiveTurn) => {
    const { gatePanel } = next;
    const isNew = gatePanel !== null && gatePanel.inputId !== live.getState().gatePanel?.inputId;
    live.setState(isNew && answersItself(gatePanel) ? { ...next, gatePanel: null } : next);
  });
  const endTurn = useEffectEvent(onTurnEnd);

  useEffect(() => {
    live.setState(initialLiveTurn);
    if (sessionId === null) return undefined;
    return followChat(client, sessionId, {
      onReplay(replay) {
        if (!replay) return;
        const turn = replayTurn(replay);
        update(gatesOnly ? { ...initialLiveTurn, gatePanel: turn.gatePanel } : turn);
      },
      onEvents(events) {
        update(events.reduce(applyAgentEvent, live.getState()));
        if (events.some(endsTurn)) endTurn(sessionId);
      },
    });
  }, [client, sessionId, live, gatesOnly]);
}

const endsTurn = ({ type }: AgentEvent): boolean => type === 'complete' || type === 'error';
