/*
 * Says for each kind of search result under which heading and icon it is listed and what opens
 * when it is chosen. The kinds are taken from the output type of the main process's search
 * procedure, so they follow the router. A target is plain data rather than a function, which lets
 * it be stored as JSON and opened later.
 */
import {
  Bot,
  FileText,
  Inbox,
  Library,
  ListChecks,
  type LucideIcon,
  MessageCircle,
  Package,
  Sparkles,
  Wrench,
} from 'lucide-react';
import type { inferRouterOutputs } from '@trpc/server';
import type { AppRouter } from '#main/router/index.ts';

export type SearchResult = inferRouterOutputs<AppRouter>['search']['globalSearch'][number];
export type ResultType = SearchResult['entityType'];

/**
 * The record must name every kind, so a new one in the router fails the type check until it has a
 * heading here. The order of the keys matters too: the groups are shown in it.
 */
export const RESULT_GROUPS: Readonly<Record<ResultType, { heading: string; icon: LucideIcon }>> = {
  artifact: { heading: 'Documents', icon: FileText },
  knowledge_doc: { heading: 'Knowledge', icon: Library },
  room_result: { heading: 'Room results', icon: Inbox },
  chat: { heading: 'Chats', icon: MessageCircle },
  todo: { heading: 'To-dos', icon: ListChecks },
  playbook: { heading: 'Workflows', icon: Package },
  agent: { heading: 'Agents', icon: Bot },
  skill: { heading: 'Skills', icon: Sparkles },
  custom_tool: { heading: 'Tools', icon: Wrench },
};

export const RESULT_GROUP_ORDER = Object.keys(RESULT_GROUPS) as ResultType[];

export type ResultTarget = { kind: 'path'; path: string } | { kind: 'chat'; sessionId: string };

/** What opens when the owner chooses a result; null when it has no place of its own. */
export function searchResultTarget(result: SearchResult): ResultTarget | null {
  // Encoded, so that a slash or an ampersand in an id cannot change the address: `a/b` becomes
  // `a%2Fb`.
  const id = encodeURIComponent(result.id);
  const path = (address: string): ResultTarget => ({ kind: 'path', path: address });
  switch (result.entityType) {
    case 'playbook':
      return path(`/playbooks/${id}`);
    case 'agent':
      return path(`/agents/${id}`);
    case 'artifact':
      return path(`/artifacts/${id}`);
    case 'knowledge_doc':
      return path(`/knowledge?doc=${id}`);
    case 'skill':
      // Leads to the list of skills and not to the one that was found; custom tools are treated
      // likewise.
      return path('/knowledge?view=skills');
    case 'todo':
      return path(`/operations?scope=todos&selected=${id}`);
    case 'custom_tool':
      return path('/settings?section=tools');
    case 'room_result':
      // A room result is shown within its program, so without a program's id there is no address
      // for it.
      return result.programId ? path(`/programs/${encodeURIComponent(result.programId)}?result=${id}`) : null;
    case 'chat':
      // A chat that belongs to the authoring of a playbook opens in that editor. Any other is told
      // by its session, with the id unencoded, as it goes into the store and not into an address.
      return result.authoringSessionId
        ? path(`/playbooks/new?authoringSessionId=${encodeURIComponent(result.authoringSessionId)}`)
        : { kind: 'chat', sessionId: result.id };
  }
}
