import type { ExecutionEngine } from '#main/contracts/engine.ts';
import type { EngineRegisters } from './registers.ts';

export interface Clock {
  /** In milliseconds, as `Date.now()` gives it. */
  now(): number;
}

/** What every operation of the engine works on. */
export interface EngineContext {
  readonly registers: EngineRegisters;
  readonly clock: Clock;
  /** The whole engine, for concerns that need each other. */
  readonly engine: ExecutionEngine;
}
