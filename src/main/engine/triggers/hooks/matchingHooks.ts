/*
 * Decides which hooks an event fires. Webhook calls and schedule firings name their hook, so only
 * that one is read, and it has to be active. Other events are matched with the active event hooks
 * by type and workspace. Changes in a room pass stricter filters, and the room may still keep the
 * change from its jobs.
 */
import type { DomainEvent } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { hookHosts } from '../hookHosts.ts';
import { isOfWorkspace } from './eventSubjects.ts';
import { activeHooksOfType, readHook, type HookRow } from './hookRows.ts';

const log = createLogger('hook-executor');

/** The hooks that an event fires. */
export function matchingHooks(event: DomainEvent): HookRow[] {
  switch (event.type) {
    case 'webhook.received':
      // The id still finds a hook whose type has changed since, and such a hook no longer answers
      // calls.
      return namedHook(event.hookId).filter(({ type }) => type === 'webhook');
    case 'schedule.triggered':
      return namedHook(event.hookId);
    case 'program.room.work_changed':
      return roomHooks(event);
    default:
      return listeningHooks(event.type).filter((hook) => isOfWorkspace(event, hook.workspaceId));
  }
}

function namedHook(id: string): HookRow[] {
  const hook = readHook(id);
  return hook?.active ? [hook] : [];
}

const listeningHooks = (type: DomainEvent['type']): HookRow[] =>
  activeHooksOfType('event').filter(({ triggerEvent }) => triggerEvent === type);

function roomHooks(event: DomainEvent<'program.room.work_changed'>): HookRow[] {
  const { workspaceId, programId, itemId, sourceResponsibilityId: source } = event;
  const hooks = listeningHooks(event.type).filter(
    ({ config, ...hook }) =>
      // Built-in programs have the same id in every workspace.
      hook.workspaceId === workspaceId &&
      config.programId === programId &&
      // What one responsibility changes is only for those that look after the others' work, never for itself.
      (!source || (config.responsibilityId !== source && config.responsibilityKind === 'stewardship')),
  );
  if (hooks.length === 0) return hooks;
  // Asked last, so the room is consulted only when at least one job would fire.
  if (!hookHosts.handlesChangeOf(workspaceId, programId, itemId)) return hooks;
  log.debug({ workspaceId, programId, itemId }, 'Room jobs skip a change that the room works through itself');
  return [];
}
