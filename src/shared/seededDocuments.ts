/** The fixed ids of the knowledge documents that every installation has. */
export const WORKSPACE_CHARTER_DOC_ID = 'workspace-charter-default';
export const PRODUCT_MAP_DOC_ID = 'product-map-default';
export const PRODUCT_MAP_TITLE = 'Tavrin Product Map';

/** The owner describes themselves in it. Other workspaces than the default one add a colon and their URL-encoded id. */
export const USER_PROFILE_DOC_ID = 'user-profile-default';
