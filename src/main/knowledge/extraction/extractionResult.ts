import type { ClaimScope } from '../graph/claims.ts';
import type { EntityType } from '../graph/entities.ts';

export interface ExtractedEntity {
  /** Unique only within its result. */
  tempId: string;
  type: EntityType;
  canonicalName: string;
  aliases?: string[];
  summary?: string;
  /** From 0 to 1: how long the entity will matter. */
  salience?: number;
}

export interface ExtractedClaim {
  /** May name an entity that the filters have dropped; so may `objectTempId`. */
  subjectTempId?: string;
  predicate: string;
  objectTempId?: string;
  objectValue?: string;
  statement: string;
  confidence?: number;
  scope?: ClaimScope;
}

export interface ExtractedEdge {
  fromTempId: string;
  toTempId: string;
  relation: string;
  weight?: number;
}

export interface ExtractionResult {
  entities: ExtractedEntity[];
  claims: ExtractedClaim[];
  edges: ExtractedEdge[];
  /** The call failed, or its answer could not be read. */
  error?: true;
  /** No model was asked, for want of one or of budget: the text is still to be read, so keep no record of it. */
  skipped?: true;
}

export const emptyResult = (): ExtractionResult => ({ entities: [], claims: [], edges: [] });

export const failedResult = (): ExtractionResult => ({ ...emptyResult(), error: true });
