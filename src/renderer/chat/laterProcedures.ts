import type { CreateTRPCReact } from '@trpc/react-query';
import type {
  TRPCBuiltRouter,
  TRPCDefaultErrorShape,
  TRPCMutationProcedure,
  TRPCQueryProcedure,
} from '@trpc/server';
import { api } from '#renderer/shell/procedures/index.ts';
import type { AdviceLine, Homepage } from './launchpad/homepage.ts';

type Query<Input, Output> = TRPCQueryProcedure<{ input: Input; output: Output; meta: unknown }>;
type Mutation<Input, Output = unknown> = TRPCMutationProcedure<{
  input: Input;
  output: Output;
  meta: unknown;
}>;

interface InWorkspace {
  workspaceId: string;
}

interface OfWorkspace extends InWorkspace {
  id: string;
}

interface Named {
  id: string;
  name: string;
}

export interface StagedWordFile {
  tempPath: string;
  name: string;
}

export interface UploadResult {
  canceled?: boolean;
  files?: Named[];
  failures?: { name: string; reason: string }[];
  pendingDocx?: StagedWordFile[];
}

/** What a reply in a room belongs to. */
export interface RoomSource extends InWorkspace {
  programId: string;
  source: unknown;
}

// A type, because a router's groups must fit an index signature.
// eslint-disable-next-line typescript/consistent-type-definitions
type LaterProcedures = {
  advice: {
    list: Query<InWorkspace & { kind: 'education' }, AdviceLine | null>;
    dismiss: Mutation<OfWorkspace>;
    recordImpression: Mutation<OfWorkspace>;
  };
  artifacts: {
    list: Query<InWorkspace, Named[]>;
    pickAndUpload: Mutation<InWorkspace, UploadResult>;
  };
  knowledge: {
    affirmAnswer: Mutation<
      { workspaceId: string; assistantMessageId: string } | { roomSource: RoomSource },
      { affirmed: number }
    >;
  };
  memory: {
    recordCorrection: Mutation<{
      content: string;
      sessionId?: string;
      assistantMessageId?: string;
      contradictedMemoryIds?: string[];
      roomSource?: RoomSource;
    }>;
    quickCapture: Mutation<{
      title?: string;
      sessionId?: string;
      assistantMessageId?: string;
      userMessage?: string;
      assistantMessage?: string;
      roomSource?: RoomSource;
    }>;
  };
  suggestions: {
    getHomepage: Query<InWorkspace, Homepage>;
    trackClick: Mutation<InWorkspace & { suggestionId: string; type: 'action'; text: string }>;
  };
};

type LaterRouter = TRPCBuiltRouter<
  { ctx: object; meta: object; errorShape: TRPCDefaultErrorShape; transformer: false },
  LaterProcedures
>;

/**
 * Procedures that the chat uses and that the main process does not offer yet, called exactly as through `api`.
 * A group that is there moves to `api`, and its entry in `offered` goes.
 */
export const later = api as unknown as CreateTRPCReact<LaterRouter, unknown>;

/** The groups that can be called. What needs another one is left out of the window. */
export const offered: Readonly<Record<keyof LaterProcedures, boolean>> = {
  advice: false,
  artifacts: false,
  knowledge: false,
  memory: false,
  suggestions: false,
};
