import { service } from './service.ts';

export interface RfpProposals {
  /** Records the document as the opportunity's proposal, and moves one that is pursued on to drafting. */
  linkProposalArtifact(link: { workspaceId: string; opportunityId: string; artifactId: string }): void;
}

export const rfpProposals = service<RfpProposals>('the proposals for opportunities');
