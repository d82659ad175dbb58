/*
 * Draws what follows the narrated part of a finished reply: text that its trace does not tell, the
 * reason it broke off, a notice while it is unsaved, results and links, then the footer and
 * suggestions. The trace state is worked out once from the message, and the remaining text,
 * playbook cards, created entities, cost, source count and memory ids are all taken from it.
 * ReplyRow mounts this only when no reply is coming and the message is not streaming, beside
 * ReplyText, which draws the other half of the same split.
 */
import {
  ArrowRight,
  BookOpen,
  Bot,
  CircleAlert,
  CircleStop,
  FileText,
  RotateCw,
  TriangleAlert,
  Zap,
  type LucideIcon,
} from 'lucide-react';
import type { ReactNode } from 'react';
import { useNavigate } from 'react-router';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import type { AnswerEnding } from '#shared/schemas/answerEnding.ts';
import { ApiKeyButton } from '../keys/ApiKeyDialog.tsx';
import { MarkdownContent } from '../markdown/MarkdownContent.tsx';
import { MessageFeedback, type RoomSource } from '../extras/MessageFeedback.tsx';
import { isPlaybookResult, PlaybookResultCard } from '../extras/PlaybookResultCard.tsx';
import { extractCreatedEntities, type CreatedEntity } from '../model/activity/createdEntities.ts';
import { collectToolCalls } from '../model/activity/toolCalls.ts';
import { countSources } from '../model/output/citations.ts';
import { traceStateOf, type SessionMessage } from '../session/sessionMessages.ts';
import { Footer } from './Footer.tsx';
import { readReply } from './readReply.ts';

/**
 * ReplyRow extends these props and passes on all that it does not take for itself, so a prop added
 * here reaches ReplyExtras without a change there.
 */
export interface ReplyExtrasProps {
  message: Omit<SessionMessage, 'key'>;
  /**
   * Used, like precedingUserMessage and roomSource, for the feedback alone. It changes nothing
   * when the feedback is not drawn.
   */
  sessionId?: string;
  /** Nothing is learned from it. */
  incognito?: boolean;
  precedingUserMessage?: string;
  /** What the owner could ask next. */
  suggestions?: readonly string[];
  onSuggestionClick?: (text: string) => void;
  /** Opens the reply's reasoning. */
  onShowDetails?: (messageId: string) => void;
  /** Asks again; only for a reply that nothing has followed. */
  onRetry?: () => void;
  roomSource?: RoomSource;
  hideFeedback?: boolean;
  actions?: ReactNode;
  /** Small controls beside the feedback. */
  footerActions?: ReactNode;
}

/**
 * One shared array, so leaving the suggestions out gives the same reference on every render.
 */
const noSuggestions: readonly string[] = [];

/** What stands under a finished reply. */
export function ReplyExtras({
  message,
  sessionId,
  incognito = false,
  precedingUserMessage,
  suggestions = noSuggestions,
  onSuggestionClick,
  onShowDetails,
  onRetry,
  roomSource,
  hideFeedback = false,
  actions,
  footerActions,
}: ReplyExtrasProps) {
  // The project that is active at this render; it is not read from the message.
  const workspaceId = useActiveProjectId();
  // With traceOmitted set, the footer still offers the details although traceState is undefined,
  // provided that onShowDetails was given.
  const { id, content, ending, unsaved, traceOmitted = false } = message;
  const traceState = traceStateOf(message);
  // ReplyText draws the traceState half of the same readReply result, so drawing content here
  // instead would show the narrated text twice. For “One.\n\nFour.” with “Four.” as the last prose
  // told, nothing is left and no Markdown is drawn.
  const { text } = readReply(message, traceState);
  // An ending of either look, failed or not, rules feedback out, as do incognito and hideFeedback.
  // One of the three is enough.
  const canLearn = !hideFeedback && !incognito && !ending;
  // The parts depend on separate conditions, so a reply that both broke off and is unsaved shows
  // both notices. A playbook card needs a call with status done whose result passes
  // isPlaybookResult, and a call without an id takes its index as key. Feedback gets only the ids
  // of context items of kind memory that have one.
  return (
    <>
      {text && <MarkdownContent content={text} citationScopeId={id} />}
      {ending && <Ending ending={ending} onRetry={onRetry} />}
      {unsaved && (
        <p
          role="alert"
          className="mt-2 flex gap-2 rounded-2 bg-needs-tint px-2.5 py-1.5 text-ui text-needs-ink"
        >
          <TriangleAlert className="mt-0.5 size-3.5!" />
          <span>
            This answer is not saved yet: the disk is full or can’t be written to. Free some space and keep
            Tavrin open. It is saved as soon as there is room.
          </span>
        </p>
      )}
      {(traceState ? collectToolCalls(traceState) : []).map(
        ({ id: callId, status, result }, index) =>
          status === 'done' &&
          isPlaybookResult(result) && <PlaybookResultCard key={callId ?? index} result={result} />,
      )}
      <CreatedEntityLinks entities={extractCreatedEntities(traceState)} />
      {actions}
      <Footer
        cost={traceState?.cost ?? 0}
        sourceCount={traceState ? countSources(traceState) : 0}
        showDetails={onShowDetails !== undefined && (traceState !== undefined || traceOmitted)}
        onShowDetails={() => onShowDetails?.(id)}
        actions={footerActions}
      >
        {canLearn && (
          <MessageFeedback
            {...{ workspaceId, sessionId, content, precedingUserMessage, roomSource }}
            messageId={id}
            memoryIds={(traceState?.contextItems ?? []).flatMap((item) =>
              item.kind === 'memory' && item.id ? [item.id] : [],
            )}
          />
        )}
      </Footer>
      {suggestions.length > 0 && (
        <div className="mt-2 flex flex-wrap gap-2">
          {suggestions.map((suggestion) => (
            <Button
              key={suggestion}
              size="sm"
              className="h-auto min-h-7 max-w-full py-0.5 text-left whitespace-normal"
              onClick={() => onSuggestionClick?.(suggestion)}
            >
              <span className="max-w-96 leading-normal wrap-anywhere">{suggestion}</span>
            </Button>
          ))}
        </div>
      )}
    </>
  );
}

/** Why a reply is not whole, and the way on from a failure. */
function Ending({
  ending: { kind, note, needsKey },
  onRetry,
}: {
  ending: AnswerEnding;
  onRetry?: () => void;
}) {
  // Only a failure can show buttons; for any other kind onRetry is ignored even when it was given.
  // The key button and the retry button do not depend on each other, so both may stand side by
  // side.
  const isFailure = kind === 'failed';
  const Icon = isFailure ? CircleAlert : CircleStop;
  return (
    <>
      <p className={cn('flex gap-2 text-ui', isFailure ? 'text-failed-ink' : 'text-ink-3')}>
        <Icon className="mt-0.5 size-3.5!" />
        <span className="min-w-0 wrap-anywhere">{note}</span>
      </p>
      {isFailure && (needsKey || onRetry) && (
        <div className="mt-2 flex flex-wrap items-center gap-2">
          {needsKey && <ApiKeyButton />}
          {onRetry && (
            <Button size="sm" onClick={onRetry}>
              <RotateCw />
              Try again
            </Button>
          )}
        </div>
      )}
    </>
  );
}

/**
 * Keyed by the entityType of a created entity. A type without an entry here gets no link at all,
 * so a new type needs a line in this map before it shows.
 */
const routes = new Map<string, [route: string, icon: LucideIcon]>([
  ['artifact', ['/artifacts', FileText]],
  ['agent', ['/agents', Bot]],
  ['playbook', ['/playbooks', BookOpen]],
  ['hook', ['/jobs', Zap]],
]);

/** The way to what a reply created. */
function CreatedEntityLinks({ entities }: { entities: readonly CreatedEntity[] }) {
  const navigate = useNavigate();
  const links = entities.flatMap(({ id, entityType, name }) => {
    // An unknown type falls back to an empty pair, which leaves route undefined and drops the
    // entity. The id is encoded to stay a single path segment: an agent with id “a/b” leads to
    // /agents/a%2Fb.
    const [route, Icon = FileText] = routes.get(entityType) ?? [];
    return route ? [{ id, name, path: `${route}/${encodeURIComponent(id)}`, Icon }] : [];
  });
  // Stands after useNavigate because hooks must run in the same order on every render, also when
  // there is nothing to link.
  if (links.length === 0) return null;
  return (
    <div className="mt-2 flex flex-wrap gap-2">
      {links.map(({ id, name, path, Icon }) => (
        <Button key={id} size="sm" title={name} onClick={() => void navigate(path)}>
          <Icon />
          <span className="max-w-72 truncate leading-normal">{name}</span>
          <ArrowRight />
        </Button>
      ))}
    </div>
  );
}
