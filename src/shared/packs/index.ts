export * from './records/recordCards.ts';
export * from './records/recordTypes.ts';
export { SKILL_LABELS } from './skillLabels.ts';
export { RFP_PACK_IDS } from './packIds.ts';
export { MAX_TICKERS, parseTickerList, type TickerList } from './tickerList.ts';
