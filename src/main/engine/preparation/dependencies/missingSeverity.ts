import type { ExecutionMode } from '../request.ts';
import type { ResolutionSeverity } from './dependencyReport.ts';

/** Of a tool or a credential that is not there. A rehearsal only pretends to use it. */
export const missingSeverity = (required: boolean, mode: ExecutionMode): ResolutionSeverity =>
  required && mode !== 'rehearsal' ? 'blocking' : 'degrading';
