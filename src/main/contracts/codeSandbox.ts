import { service } from './service.ts';

export type SandboxAnswer =
  | { ok: true; result: unknown; durationMs: number }
  | { ok: false; error: string; durationMs: number };

/** Runs code that a model wrote, in a thread without files, network or modules. */
export interface CodeSandbox {
  /** `code` is the body of a function that gets `args`. 5 seconds unless a limit is given. Never fails. */
  runInSandbox(code: string, args?: Record<string, unknown>, timeoutMs?: number): Promise<SandboxAnswer>;
}

export const codeSandbox = service<CodeSandbox>('the code sandbox');
