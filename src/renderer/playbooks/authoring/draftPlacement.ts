import { z } from 'zod';

export const NEW_WORKFLOW = '/playbooks/new';
export const draftPath = (authoringSessionId: string): string =>
  `${NEW_WORKFLOW}?${new URLSearchParams({ authoringSessionId })}`;

const PlacementSchema = z.object({ programId: z.string().optional() });
/** Where a draft goes once it is saved: a room's belongs to the room. */
type DraftPlacement = z.infer<typeof PlacementSchema>;

const keyOf = (authoringSessionId: string) => `tavrin.draftPlacement.${authoringSessionId}`;

export function placementIn(query: URLSearchParams): DraftPlacement {
  const programId = query.get('programId');
  return programId ? { programId } : {};
}

/** The session does not know it, and the owner may come back to the draft by any road. */
export function rememberPlacement(authoringSessionId: string, placement: DraftPlacement): void {
  if (Object.keys(placement).length > 0)
    localStorage.setItem(keyOf(authoringSessionId), JSON.stringify(placement));
}

export function placementOf(authoringSessionId: string): DraftPlacement {
  try {
    return PlacementSchema.parse(JSON.parse(localStorage.getItem(keyOf(authoringSessionId)) ?? '{}'));
  } catch {
    return {};
  }
}
