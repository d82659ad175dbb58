/** The packs that look for requests for proposals. Apart from the catalog, so that the window can ask too. */
export const RFP_PACK_IDS: readonly string[] = ['federal-rfp', 'sled-rfp'];
