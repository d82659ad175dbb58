// Runs on the project's own Node: serves the window's page and reloads what changes.
import { createServer } from 'vite';

const server = await createServer({ server: { host: '127.0.0.1', port: 0 } });
await server.listen();
console.log(
  JSON.stringify({ TAVRIN_DEV_SERVER_URL: `http://127.0.0.1:${server.httpServer.address().port}/` }),
);
