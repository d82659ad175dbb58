import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';

const useDisplay = () => api.settings.getHomeDisplay.useQuery({ workspaceId: useActiveProjectId() }).data;

/** Whether a room's card can be worked on where it stands on Home. */
export const useHomeRoomWorkCardsEnabled = (): boolean => useDisplay()?.roomWorkCards ?? true;

/** Cards with one button each, the ways to be rid of them under "More". */
export const useSimpleHomeCards = (): boolean => useDisplay()?.simpleCards ?? false;

/** Puts a card's text in line with that of Home's other entries. */
export const IN_LINE = '[--kind-column:calc(var(--margin)-1rem)]';
