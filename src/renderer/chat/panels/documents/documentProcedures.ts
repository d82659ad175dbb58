import type { CreateTRPCReact } from '@trpc/react-query';
import type { TRPCBuiltRouter, TRPCDefaultErrorShape, TRPCMutationProcedure } from '@trpc/server';
import { api } from '#renderer/shell/procedures/index.ts';

type Mutation<Input, Output> = TRPCMutationProcedure<{ input: Input; output: Output; meta: unknown }>;

export type KeepMode = 'markdown' | 'tiptap' | 'file';

// A type, because a router's groups must fit an index signature.
// eslint-disable-next-line typescript/consistent-type-definitions
type DocumentProcedures = {
  artifacts: {
    confirmDocxUpload: Mutation<
      { tempPath: string; mode: KeepMode },
      { id: string; name: string; mode: KeepMode }
    >;
    cancelDocxUpload: Mutation<{ tempPath: string }, unknown>;
  };
};

/** What happens to uploaded Word files, called exactly as through `api`. */
export const documents = api as unknown as CreateTRPCReact<
  TRPCBuiltRouter<
    { ctx: object; meta: object; errorShape: TRPCDefaultErrorShape; transformer: false },
    DocumentProcedures
  >,
  unknown
>;
