import type { ComponentType, ReactNode } from 'react';
import type { PanelInputs } from '#renderer/cards/room/panel/panelInputs.ts';
import type { api } from '#renderer/shell/procedures/index.ts';
import { loadAhead, keepLoaded } from '#renderer/ui/lazyPart.tsx';
import type { MomentDoor, RoomMoment } from '#shared/rooms/index.ts';

/** What a program's own Work list is given. The rest of the room it reads with `useRoom`. */
export interface WorkPanelProps {
  workspaceId: string;
  programId: string;
  openCardId: string | undefined;
  onToggleCard: (cardId: string) => void;
  /** The room's view of a card. `emailBody` draws the card's mail in place of its plain text. */
  renderCard: (cardId: string, options?: CardOptions) => ReactNode;
  /** Offers the card to the room's knowledge. */
  onSaveCard?: (cardId: string) => void;
}

export type CardOptions = Pick<
  PanelInputs,
  'emailBody' | 'onNoReply' | 'focusReply' | 'asking' | 'rowSummary'
>;

export interface HomeSenderCardProps {
  workspaceId: string;
  programId: string;
  senderKey: string;
  /** Of the room, where it is not the usual one. */
  route?: string;
}

/** How a program adapts the timeline. */
export interface RoomSlots {
  /** In place of the moment's own. */
  decorateDoors?: (moment: RoomMoment) => readonly MomentDoor[];
  /** True when it has performed the door itself. */
  handleDoor?: (moment: RoomMoment, door: MomentDoor) => boolean;
  momentFooter?: (moment: RoomMoment, itemId: string) => ReactNode;
  excludeGateKinds?: readonly string[];
  flowItems?: readonly { id: string; at: string; content: ReactNode }[];
  /** Shown under a document of the room. */
  artifactAnnotation?: (artifactId: string) => ReactNode;
}

type Utils = ReturnType<typeof api.useUtils>;

/** What a program adds to the screen of its room. All of it is drawn inside the room, so `useRoom` works. */
export interface ProgramView {
  /** In place of the room's cards on the Work tab, while the program's module is active. */
  WorkPanel?: ComponentType<WorkPanelProps>;
  /** Asks for what that list shows while the room around it is still drawn. */
  readAhead?: (utils: Utils, room: { workspaceId: string; programId: string }) => void;
  /** Leads the Work tab, above the room's cards. */
  Pipeline?: ComponentType;
  /** Above the composer. */
  Actions?: ComponentType;
  /** Leads the Activity tab. */
  ActivityLead?: ComponentType<{ onOpenEntry: (key: string) => void }>;
  /** One sender on Home, while the program's module is active. It alone is drawn outside the room. */
  HomeSenderCard?: ComponentType<HomeSenderCardProps>;
  /** On the Schedule tab of the room's details. */
  Settings?: ComponentType;
  /** On the Channels tab. */
  Channels?: ComponentType;
  useSlots?: () => RoomSlots;
}

type Loaders = Readonly<Record<string, () => Promise<ProgramView>>>;

let loaders: Loaders = {};

/** Programs stand above rooms, so the routes name them, by program id. Each loads with its room. */
export function registerProgramViews(all: Loaders): void {
  loaders = Object.fromEntries(Object.entries(all).map(([id, load]) => [id, keepLoaded(load)]));
  Object.values(loaders).forEach(loadAhead);
}

export const loadProgramView = async (programId: string): Promise<ProgramView> =>
  (Object.hasOwn(loaders, programId) ? await loaders[programId]?.() : undefined) ?? {};

/** Reads what the room shows first, and gives what its program adds. */
export async function readRoomAhead(
  utils: Utils,
  room: { workspaceId: string; programId: string },
): Promise<ProgramView> {
  const { programs, settings } = utils;
  void programs.getById.prefetch({ workspaceId: room.workspaceId, id: room.programId });
  void settings.getRoomScreenFlags.prefetch({ workspaceId: room.workspaceId });
  const view = await loadProgramView(room.programId);
  // A program's own list takes the place of the cards.
  void (view.WorkPanel ? programs.moduleActive : programs.roomResults).prefetch(room);
  view.readAhead?.(utils, room);
  return view;
}
