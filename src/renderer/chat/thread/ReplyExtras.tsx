import { CircleAlert, CircleStop } from 'lucide-react';
import type { ReactNode } from 'react';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { MarkdownContent } from '#renderer/ui/markdown/MarkdownContent.tsx';
import { CreatedEntityLinks } from '../extras/CreatedEntityLinks.tsx';
import { MessageFeedback } from '../extras/MessageFeedback.tsx';
import { isPlaybookResult, PlaybookResultCard } from '../extras/PlaybookResultCard.tsx';
import { ApiKeyButton } from '../keys/ApiKeyButton.tsx';
import { offered, type RoomSource } from '../laterProcedures.ts';
import { extractCreatedEntities } from '../model/activity/createdEntities.ts';
import { collectToolCalls } from '../model/activity/toolCalls.ts';
import { countSources } from '../model/output/countSources.ts';
import { traceStateOf, type SessionMessage } from '../session/sessionMessages.ts';
import { Footer } from './Footer.tsx';
import { readReply } from './readReply.ts';

export interface ReplyExtrasProps {
  message: Omit<SessionMessage, 'key'>;
  sessionId?: string;
  /** Nothing is learned from it. */
  incognito?: boolean;
  precedingUserMessage?: string;
  /** What the owner could ask next. */
  suggestions?: readonly string[];
  onSuggestionClick?: (text: string) => void;
  /** Opens the reply's reasoning. */
  onShowDetails?: (messageId: string) => void;
  roomSource?: RoomSource;
  hideFeedback?: boolean;
  actions?: ReactNode;
}

/** The providers word it in their own ways. */
const MENTIONS_KEY = /\bapi.?key\b/i;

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
  roomSource,
  hideFeedback = false,
  actions,
}: ReplyExtrasProps) {
  const workspaceId = useActiveProjectId();
  const { id, content, traceOmitted = false } = message;
  const traceState = traceStateOf(message);
  const { text, note } = readReply(content, traceState);
  const canLearn = offered.knowledge && offered.memory && !hideFeedback && !incognito && !note;
  return (
    <>
      {text && <MarkdownContent content={text} citationScopeId={id} />}
      {note && (
        <p className={cn('flex gap-2 text-ui', note.isFailure ? 'text-failed-ink' : 'text-ink-3')}>
          {note.isFailure ? (
            <CircleAlert className="mt-0.5 size-3.5!" />
          ) : (
            <CircleStop className="mt-0.5 size-3.5!" />
          )}
          <span className="min-w-0 wrap-anywhere">{note.text}</span>
        </p>
      )}
      {note?.isFailure && MENTIONS_KEY.test(note.text) && (
        <div className="mt-2">
          <ApiKeyButton />
        </div>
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
            <Button key={suggestion} size="sm" onClick={() => onSuggestionClick?.(suggestion)}>
              <span className="max-w-96 truncate leading-normal">{suggestion}</span>
            </Button>
          ))}
        </div>
      )}
    </>
  );
}
