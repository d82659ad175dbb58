/** The drafts that somebody means who writes in a thread, also when they were asked for in another. */
import { desc, eq, sql } from 'drizzle-orm';
import { getDb, rfpEmailConversations as conversations, rfpEmailTasks as tasks } from '#main/db/index.ts';
import type { Conversation, ProposalTask } from '../pilotRows.ts';
import { isActive } from './taskRows.ts';

export interface KnownDraft extends Pick<ProposalTask, 'id' | 'state' | 'revision'> {
  /** What the thread calls its opportunity. */
  ref: string;
  /** It was asked for in this thread, or was sent here for somebody else's asking. */
  isOfThread: boolean;
  /** It was this thread's person who asked. */
  isOwn: boolean;
}

/** Newest first, without their texts. Of other threads those that are under way or ready. */
export function draftsKnownIn({ id, pilotId, recipient, snapshots }: Conversation): KnownDraft[] {
  const refs = new Map(snapshots.map((snapshot) => [snapshot.id, snapshot.ref]));
  const { conversationId, opportunityId, opportunityRef, followers, state, revision } = tasks;
  return getDb()
    .select({
      draft: { id: tasks.id, state, revision },
      asked: { conversationId, opportunityId, opportunityRef, followers, by: conversations.recipient },
    })
    .from(tasks)
    .innerJoin(conversations, eq(conversations.id, conversationId))
    .where(eq(conversations.pilotId, pilotId))
    .orderBy(desc(sql`${tasks}.rowid`))
    .all()
    .flatMap(({ draft, asked }): KnownDraft[] => {
      const isOwn = asked.by === recipient;
      if (asked.conversationId === id)
        return [{ ...draft, ref: asked.opportunityRef, isOfThread: true, isOwn }];
      const ref = refs.get(asked.opportunityId ?? '');
      const isOfThread = asked.followers?.some((follower) => follower.conversationId === id) ?? false;
      const isThere = isActive(draft) || draft.state === 'ready';
      return ref && isThere && (isOwn || isOfThread) ? [{ ...draft, ref, isOfThread, isOwn }] : [];
    });
}

/** Only the newest draft of each reference is listed, the newest of them first. */
export const latestDrafts = (conversation: Conversation): KnownDraft[] =>
  [...Map.groupBy(draftsKnownIn(conversation), ({ ref }) => ref).values()].flatMap((drafts) =>
    drafts.slice(0, 1),
  );
