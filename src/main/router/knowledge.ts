/*
 * Publishes the knowledge graph, its wiki pages and the scoping of documents as typed procedures.
 * Each one checks its input with Zod and hands it to the knowledge module, which does the work.
 * Affirming an answer is the one place that chooses a path: input with a `source` key is a room
 * reply and takes its claims from the room, other input looks them up by the assistant's message.
 */
import { z } from 'zod';
import * as knowledge from '#main/knowledge/index.ts';
import { claimsFromRoomSource } from '#main/rooms/workspace/index.ts';
import { roomReplySchema } from '#shared/rooms/index.ts';
import { changeKnowledgeApplicabilitySchema } from '#shared/knowledge/index.ts';
import { router, procedure } from './procedure.ts';

/**
 * A further `.input()` on these bases adds its fields to the ones here, so getGraph receives
 * `workspaceId` together with `includeScaffolding`.
 */
const inWorkspace = procedure.input(z.object({ workspaceId: z.string() }));
const ofEntity = inWorkspace.input(z.object({ entityId: z.string() }));

/**
 * `.partial()` comes last so that it covers the two program fields as well. An empty filter is
 * valid; `workspaceId` stays required because inWorkspace supplies it.
 */
const ApplicabilityFilterSchema = changeKnowledgeApplicabilitySchema
  .pick({ scopeKey: true, usage: true })
  .extend({ programId: z.string(), originProgramId: z.string() })
  .partial();

/** The knowledge graph and its wiki. */
export const knowledgeRouter = router({
  getStats: inWorkspace.query(({ input }) => knowledge.getKnowledgeStats(input.workspaceId)),
  getGraph: inWorkspace
    .input(z.object({ includeScaffolding: z.boolean().optional() }))
    .query(({ input }) => knowledge.getGraph(input.workspaceId, input.includeScaffolding)),
  listEntities: inWorkspace.query(({ input }) => knowledge.listEntities(input.workspaceId)),
  listClaims: inWorkspace
    .input(z.object({ status: z.enum(['active', 'disputed', 'archived', 'superseded']).default('active') }))
    .query(({ input }) => knowledge.listClaims(input.workspaceId, input.status)),
  listLearntFacts: inWorkspace.query(({ input }) => knowledge.listLearntFacts(input.workspaceId)),
  removeLearntFact: inWorkspace
    .input(z.object({ claimId: z.string() }))
    .mutation(({ input }) => knowledge.removeLearntFact(input.workspaceId, input.claimId)),
  listProjections: inWorkspace.query(({ input }) => knowledge.listProjections(input.workspaceId)),

  getWikiPage: ofEntity.query(({ input }) => knowledge.getWikiPage(input.workspaceId, input.entityId)),
  generateWikiPage: ofEntity
    .input(z.object({ enrich: z.boolean().optional() }))
    .mutation(async ({ input }) => {
      const page = await knowledge.wikiGenerator.generateOnRequest(
        input.workspaceId,
        input.entityId,
        input.enrich,
      );
      // When no page comes back, such as for an entity of another workspace, the caller still gets
      // an object with the same two keys, both null.
      return page ?? { projectionId: null, body: null };
    }),

  getBuildStatus: inWorkspace.query(({ input }) => knowledge.getBuildStatus(input.workspaceId)),
  buildGraph: inWorkspace.mutation(({ input }) => knowledge.buildGraph(input.workspaceId)),

  affirmFromAnswer: procedure
    .input(z.union([roomReplySchema, z.object({ workspaceId: z.string(), assistantMessageId: z.string() })]))
    .mutation(({ input }) =>
      knowledge.affirmClaims(
        input.workspaceId,
        'source' in input
          ? claimsFromRoomSource(input)
          : knowledge.knowledgeCore.listClaimsFromMessage(input.workspaceId, input.assistantMessageId),
      ),
    ),

  listDocsByApplicability: inWorkspace
    .input(ApplicabilityFilterSchema)
    .query(({ input }) => knowledge.listDocsByApplicability(input)),
  changeApplicability: procedure
    .input(changeKnowledgeApplicabilitySchema)
    .mutation(({ input }) => knowledge.changeKnowledgeApplicability(input)),
});
