// Runs whatever a test sends it, inside a plugin's page.
import { writeFileSync } from 'node:fs';
import http from 'node:http';
import { createRequire } from 'node:module';

const AsyncFunction = (async () => {}).constructor;
const require = createRequire(import.meta.url);

export default {
  async activate(context) {
    const server = http.createServer(async (request, response) => {
      let code = '';
      for await (const part of request) code += part;
      try {
        const value = await new AsyncFunction('context', 'require', 'here', code)(context, require, import.meta.url);
        response.end(JSON.stringify({ value }));
      } catch (error) {
        response.end(JSON.stringify({ failure: `${error.code ?? ''} ${error.message}`.trim() }));
      }
    });
    await new Promise((listening) => server.listen({ port: 0 }, listening));
    writeFileSync('port', String(server.address().port));
  },
};
