import { useEffect, useEffectEvent } from 'react';
import type { StoreApi } from 'zustand';
import { api } from '#renderer/shell/procedures/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { followChat } from './followChat.ts';
import { applyAgentEvent, initialLiveTurn, replayTurn, type GatePanel, type LiveTurn } from './liveTurn.ts';
import { rereadMessages } from './rereadMessages.ts';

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
  const utils = api.useUtils();
  const { client } = utils;

  const update = useEffectEvent((next: LiveTurn) => {
    const { gatePanel } = next;
    const isNew = gatePanel !== null && gatePanel.inputId !== live.getState().gatePanel?.inputId;
    live.setState(isNew && answersItself(gatePanel) ? { ...next, gatePanel: null } : next);
  });
  const endTurn = useEffectEvent(onTurnEnd);
  const readAppended = useEffectEvent((id: string) => void rereadMessages(utils, id));
  const refreshNames = useEffectEvent(() => void utils.chat.listSessions.invalidate());
  const refreshKnowledge = useEffectEvent(() => void utils.knowledgeDocs.invalidate());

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
        if (events.some(({ type }) => type === 'chat_named')) refreshNames();
        if (events.some(writesKnowledge)) refreshKnowledge();
        if (events.some(endsTurn)) endTurn(sessionId);
        else if (events.some(({ type }) => type === 'chat_message_appended')) readAppended(sessionId);
      },
    });
  }, [client, sessionId, live, gatesOnly]);
}

const endsTurn = ({ type }: AgentEvent): boolean => type === 'complete' || type === 'error';

/** Nothing else tells the window that an agent has changed a knowledge document. */
const writesKnowledge = (event: AgentEvent): boolean =>
  event.type === 'structured_output' && event.entityType === 'context_file';
