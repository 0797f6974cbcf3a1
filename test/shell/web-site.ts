/** A small web site with two addresses, which remembers the requests that it has received. */
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type RequestListener } from 'node:http';

export interface WebSite {
  readonly origin: string;
  readonly foreignOrigin: string;
  /** Since the last call of `forget`, each as "GET /path". */
  readonly asked: () => readonly string[];
  readonly forget: () => void;
  readonly lastHeaders: () => IncomingHttpHeaders;
  readonly close: () => void;
}

const PAGE = `<!doctype html><title>A page</title>
<script>
  atFirstScript = [typeof zorv, typeof USER, typeof toMain].join();
</script>
<a id="link" href="/next">here</a>
<a id="tab" href="/tab" target="_blank">there</a>
<form id="form" action="/form" method="post"></form>`;

const ROUTES: Readonly<Record<string, RequestListener>> = {
  '/login': (_request, response) => {
    const cookies = ['sid=abc; Path=/; HttpOnly; SameSite=Lax; Max-Age=9999', 'seen=1; Path=/'];
    response.setHeader('set-cookie', cookies).end('in');
  },
  '/logout': (_request, response) => response.setHeader('set-cookie', 'sid=; Path=/; Max-Age=0').end('out'),
  '/moved': (_request, response) => response.writeHead(302, { location: '/' }).end(),
  '/cached': (_request, response) => response.setHeader('cache-control', 'max-age=9999').end('kept'),
  '/broken': (_request, response) => response.writeHead(503).end('Back soon'),
  '/busy': (_request, response) => response.writeHead(429).end('Too many requests'),
  '/silent': (_request, response) => response.write('then nothing'),
  '/api': (request, response) => {
    response.setHeader('set-cookie', 'api=2; Path=/');
    response.end(JSON.stringify({ method: request.method, cookie: request.headers.cookie ?? '' }));
  },
  '/unfinished': (_request, response) => response.end(`${PAGE}<img src="/silent">`),
  '/frame': (_request, response) => response.end(PAGE + '<iframe id="frame" src="/inner"></iframe>'),
  '/favicon.ico': (_request, response) => response.writeHead(404).end(),
};

export async function startWebSite(): Promise<WebSite> {
  let asked: string[] = [];
  let headers: IncomingHttpHeaders = {};
  const server = createServer((request, response) => {
    const { method = '', url = '' } = request;
    if (url !== '/favicon.ico') {
      asked.push(`${method} ${url}`);
      headers = request.headers;
    }
    response.setHeader('content-type', 'text/html');
    response.setHeader('content-security-policy', "default-src 'self' 'unsafe-inline'");
    const route = ROUTES[url];
    if (route) route(request, response);
    else response.end(PAGE);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = server.address();
  const port = typeof address === 'object' ? address?.port : undefined;
  return {
    origin: `http://127.0.0.1:${port}`,
    foreignOrigin: `http://localhost:${port}`,
    asked: () => asked,
    forget() {
      asked = [];
    },
    lastHeaders: () => headers,
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
}
