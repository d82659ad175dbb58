import { createContext, use } from 'react';
import type {
  ListedCard,
  ProgramDefinition,
  ProgramRoomRequest,
  ScanOptions,
  SubmitRoomRequestInput,
} from '#shared/rooms/index.ts';
import type { ProgramView } from '../programViews.ts';

export interface RoomObjectRef {
  kind: 'artifact' | 'record';
  id: string;
}

interface RoomFlags {
  wallTabs: boolean;
  sharedChat: boolean;
  setupConversation: boolean;
  quietHeader: boolean;
}

/** What the side panel shows. Every operation but `open` and `setOpen` counts as the owner's own. */
export interface RoomWall {
  isOpen: boolean;
  setOpen: (open: boolean) => void;
  tab: string;
  /** Shown without being pinned. */
  peek: { ref: RoomObjectRef; origin: 'user' | 'agent' } | undefined;
  /** The run at which the Activity tab was opened. */
  activityRunId: string | undefined;
  /** Switches to the tab and opens the wall. */
  selectTab: (id: string) => void;
  closeWallTab: (id: string) => void;
  openOnWall: (ref: RoomObjectRef) => void;
  openActivity: (runId?: string) => void;
}

interface CardSendOptions {
  answers?: boolean;
  cardAction?: boolean;
  onRefused?: (reason: string) => void;
}

/** The open room, as everything on its screen sees it. */
export interface Room {
  workspaceId: string;
  programId: string;
  /** The input of most procedures; the same object for the life of the screen. */
  key: { workspaceId: string; programId: string };
  program: ProgramDefinition;
  /** What the program adds to the screen; empty for most. */
  view: ProgramView;
  flags: RoomFlags;
  /** Undefined until the room is opened. */
  session: { roomId: string; sessionId: string; agentId: string } | undefined;
  requests: readonly ProgramRoomRequest[];
  /** All open cards, and closed ones as far as they have been read. */
  results: readonly ListedCard[];
  /** Reads older closed cards, where there are any. */
  showOlder?: (() => void) | undefined;
  moduleActive: boolean;
  canUseLLM: boolean;
  /** A request is being worked on or waits for that. */
  requestBusy: boolean;
  /** A message would be taken now. */
  canSend: boolean;

  /** `<kind>:<id>` of what is in focus: `record:…`, `gate:…`. */
  activeItem: string | undefined;
  openResult: (result: { kind: string; id: string; record?: unknown }) => void;
  closeResult: () => void;
  openWork: () => void;
  openAttention: (itemId: string) => void;
  /** Aims the composer's next message at a document. */
  setDocumentTarget: (target: { id: string; revision: string; title: string } | undefined) => void;
  wall: RoomWall;
  openDetails: (
    tab: 'about' | 'crew' | 'direvi' | 'knowledge' | 'advanced',
    options?: { job?: string },
  ) => void;
  /** Opens the first task with the room's sources. */
  openSources: () => void;

  /** Puts a text into the composer. */
  prefill: (text: string) => void;
  /** Sends a control's answer, or without one what stands in the composer. */
  sendRoomRequest: (answer?: string) => void;
  /** Whether the room accepted it. */
  sendResultAnswers: (
    message: string,
    target: NonNullable<SubmitRoomRequestInput['target']>,
    options?: CardSendOptions,
  ) => Promise<boolean>;
  runFirstTask: (scanMode?: ScanOptions['scanMode'], displayText?: string) => void;
  resumeScan: (displayText?: string) => void;
  /** Reads the room's requests, conversation, cards and gates again. */
  refresh: () => Promise<unknown>;
}

export const RoomContext = createContext<Room | undefined>(undefined);

export function useRoom(): Room {
  const room = use(RoomContext);
  if (!room) throw new Error('This belongs on the screen of a room.');
  return room;
}
