import { useState } from 'react';
import { detectResearchIntent } from '../model/detectResearchIntent.ts';

/** Whether the next messages ask for thorough research, chat by chat. */
export function useResearchMode(activeSessionId: string | null, input: string) {
  // Without a key while the chat that it belongs to does not exist yet.
  const [override, setOverride] = useState<{ key: string | null; on: boolean }>();
  const researchMode = override?.key === activeSessionId && override.on;
  const isDecided = override?.key === activeSessionId;
  return {
    researchMode,
    setResearchMode: (on: boolean) => setOverride({ key: activeSessionId, on }),
    resetResearchMode: () => setOverride(undefined),
    bindResearchMode: (sessionId: string) =>
      setOverride((chosen) => (chosen?.key === null ? { ...chosen, key: sessionId } : chosen)),
    /** The message reads like research, and the owner has not said whether it should be. */
    researchHint: !isDecided && detectResearchIntent(input).isResearch,
  };
}
