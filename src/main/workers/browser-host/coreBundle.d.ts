/** The library publishes this entry without types. The host's tests fail when an upgrade changes it. */
declare module 'playwright-core/lib/coreBundle' {
  import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
  import type { BrowserContext } from 'playwright-core';

  const bundle: {
    server: {
      createPlaywright(options: { sdkLanguage: 'javascript' }): {
        chromium: {
          defaultArgs(options: object, isPersistent: 'persistent', userDataDir: string): Promise<string[]>;
        };
      };
    };
    tools: {
      createConnection(
        config: Record<string, unknown>,
        getContext: () => Promise<BrowserContext>,
      ): Promise<{ connect(transport: Transport): Promise<void> }>;
    };
  };
  export default bundle;
}
