/** The library publishes this entry without types. The host's tests fail when an upgrade changes it. */
declare module 'playwright-core/lib/coreBundle' {
  import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
  import type { BrowserContext } from 'playwright-core';

  const bundle: {
    tools: {
      createConnection(
        config: Record<string, unknown>,
        getContext: () => Promise<BrowserContext>,
      ): Promise<{ connect(transport: Transport): Promise<void> }>;
    };
  };
  export default bundle;
}
