// Kept out of index.ts, which the window imports: the packs' plans and texts are for the main process.
import { INBOX_PACK } from './definitions/inboxPack.ts';
import { QUICKBOOKS_PACK } from './definitions/quickbooksPack.ts';
import { FEDERAL_RFP_PACK, SLED_RFP_PACK } from './definitions/rfpPacks.ts';
import { STOCK_PACK } from './definitions/stockPack.ts';
import type { PackCard, SolutionPack } from './solutionPack.ts';

/** In the order of every list of packs. A test holds them to `SolutionPackSchema`, so no start has to. */
export const SOLUTION_PACKS: readonly SolutionPack[] = [
  FEDERAL_RFP_PACK,
  SLED_RFP_PACK,
  INBOX_PACK,
  STOCK_PACK,
  QUICKBOOKS_PACK,
];

export const getSolutionPack = (id: string): SolutionPack | undefined =>
  SOLUTION_PACKS.find((pack) => pack.id === id);

/** The pack whose card stands for this one in a picker. */
export const cardPack = (pack: SolutionPack): SolutionPack =>
  SOLUTION_PACKS.find(({ id }) => id === pack.listedWith) ?? pack;

export const packCard = ({ card, name, tagline, description }: SolutionPack): PackCard =>
  card ?? { name, tagline, description };

/** A keyword matches inside a longer word too. Hidden packs count. */
export function matchSolutionPacksByMission(text: string | null | undefined): SolutionPack[] {
  const mission = text?.toLowerCase() ?? '';
  return SOLUTION_PACKS.filter(({ missionKeywords }) =>
    missionKeywords?.some((keyword) => mission.includes(keyword.toLowerCase())),
  );
}

export const requiredConnectionIdsForMission = (text: string | null | undefined): string[] => [
  ...new Set(matchSolutionPacksByMission(text).flatMap((pack) => pack.recommendedConnections)),
];
