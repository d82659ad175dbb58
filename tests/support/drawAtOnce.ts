import React from 'react';
import { flushSync } from 'react-dom';

// The build that owners run has no such function. Tests that draw something find it there at once.
Object.assign(React, {
  act: async (change: () => Promise<void>) => {
    const changed = flushSync(change);
    await changed;
  },
});
