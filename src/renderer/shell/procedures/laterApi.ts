import type { CreateTRPCReact } from '@trpc/react-query';
import type {
  TRPCBuiltRouter,
  TRPCDefaultErrorShape,
  TRPCMutationProcedure,
  TRPCQueryProcedure,
  TRPCRouterRecord,
} from '@trpc/server';
import type { AppRouter } from '#main/router/index.ts';
import { api } from './api.ts';

export type Query<Input, Output> = TRPCQueryProcedure<{ input: Input; output: Output; meta: unknown }>;
export type Mutation<Input, Output = unknown> = TRPCMutationProcedure<{
  input: Input;
  output: Output;
  meta: unknown;
}>;

type LaterRouter<Groups extends TRPCRouterRecord> = TRPCBuiltRouter<
  { ctx: object; meta: object; errorShape: TRPCDefaultErrorShape; transformer: false },
  Groups
>;

/** Procedures that the main process does not offer yet, called exactly as through `api`. */
export const laterApi = <Groups extends TRPCRouterRecord>() =>
  api as unknown as CreateTRPCReact<LaterRouter<Groups>, unknown>;

type Present = AppRouter['_def']['record'];

/** For each group whether all of it is there by now: a list that still denies it does not compile. */
export type Offered<Groups> = {
  readonly [Group in keyof Groups]: Group extends keyof Present
    ? [keyof Groups[Group]] extends [keyof Present[Group]]
      ? true
      : false
    : false;
};
