import type { CreateTRPCReact } from '@trpc/react-query';
import type { TRPCBuiltRouter, TRPCDefaultErrorShape, TRPCMutationProcedure } from '@trpc/server';
import { api } from '#renderer/shell/procedures/index.ts';

type Mutation<Input, Output = unknown> = TRPCMutationProcedure<{
  input: Input;
  output: Output;
  meta: unknown;
}>;

interface InWorkspace {
  workspaceId: string;
}

/** What a reply in a room belongs to. */
export interface RoomSource extends InWorkspace {
  programId: string;
  source: unknown;
}

// A type, because a router's groups must fit an index signature.
// eslint-disable-next-line typescript/consistent-type-definitions
type LaterProcedures = {
  /** Offered, but without `roomSource` as yet. */
  knowledge: {
    affirmFromAnswer: Mutation<
      { workspaceId: string; assistantMessageId: string } | { roomSource: RoomSource },
      { affirmed: number }
    >;
  };
  /** Offered, but without `roomSource` as yet. */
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
  knowledge: true,
  memory: true,
};
