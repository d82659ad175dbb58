import { isRecord, textOf } from '#shared/isRecord.ts';
import { isSourceLink } from '#shared/schemas/sourceLink.ts';

/** What every reply may need besides the mailbox or channel that it goes to. */
const REPLY_TOOLS = ['ask_user', 'request_review', 'search_workspace', 'read_artifact', 'summarize_output'];

/** The only tools of a run that drafts a reply to a message; undefined for every other run. */
export function pinToolsForDraftReply(runInputs: Record<string, unknown>): string[] | undefined {
  const { replyContext, replyTools } = runInputs;
  if (!isSourceLink(replyContext) || !isRecord(replyTools)) return undefined;
  const send = textOf(replyTools.send);
  if (!send) return undefined;
  const read = textOf(replyTools.read);
  return [...new Set([...REPLY_TOOLS, send, ...(read ? [read] : [])])];
}
