/** What speaks with servers loads with the first connection: the owner need not wait for it to see the window. */
export const loadProtocol = () => import('@modelcontextprotocol/sdk/types.js');
