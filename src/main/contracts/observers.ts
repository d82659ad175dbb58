import { service } from './service.ts';

/** One moment of something that is watched, such as a tool call: before it, or how it ended. */
export interface LifecycleEvent {
  eventId: string;
  /** The same for all moments of one call. */
  correlationId: string;
  kind: string;
  phase: 'before' | 'after' | 'error';
  workspaceId?: string | undefined;
  runId?: string | undefined;
  callId?: string | undefined;
  /** ISO-8601. */
  at: string;
  /** Without secrets. */
  meta: Record<string, unknown>;
}

export type LifecycleObserver = (event: LifecycleEvent) => void | Promise<void>;

export interface LifecycleObserverRegistry {
  /** An observer that fails or takes long never holds up what it watches. */
  registerObserver(name: string, observer: LifecycleObserver): void;
}

export const lifecycleObserverRegistry = service<LifecycleObserverRegistry>('the observers of agents');

export interface DispatchObservation {
  after(meta: Record<string, unknown>): void;
  error(meta: Record<string, unknown>): void;
}

/** Those who watch every tool call from outside the turn. They never fail it. */
export interface LifecycleObservers {
  observeBefore(context: {
    kind: 'tool_dispatch';
    workspaceId: string;
    runId?: string | undefined;
    callId: string;
    meta: Record<string, unknown>;
  }): DispatchObservation;
}

export const lifecycleObservers = service<LifecycleObservers>('the observers of tool calls');
