// Which stand-in takes the place of which official address, and for which connections.
import { buildConfig } from '../../desktop/src/base/build-config.ts';
import { PROVIDER_HOSTS } from '../../desktop/src/shared/providers/provider-hosts.ts';

const KEY_PREFIX = 'stand-in-';

/** A key that will do for every service. */
export const STAND_IN_KEY = `${KEY_PREFIX}key`;

interface Route {
  /** As a certificate writes them, so "*." may lead. */
  readonly hosts: readonly string[];
  /** What the service's paths begin with. */
  readonly path: string;
}

const { dashscopeMainland, dashscopeInternational, dashscopeUnitedStates, dashscopeWorkspaceSuffix, volcengineSpeech } =
  PROVIDER_HOSTS;
const workspaceHosts = ['cn-beijing', 'ap-southeast-1'].map((region) => `*.${region}${dashscopeWorkspaceSuffix}`);

/** One row for each server that `startStandIns` starts. */
const routes = [
  { name: 'qwen', hosts: [dashscopeMainland, dashscopeInternational, ...workspaceHosts], path: '/api-ws/' },
  {
    name: 'text',
    hosts: [dashscopeMainland, dashscopeInternational, dashscopeUnitedStates, ...workspaceHosts],
    path: '/compatible-mode/',
  },
  { name: 'volcengineAst', hosts: [volcengineSpeech], path: '/api/v4/ast/' },
  { name: 'seedTts', hosts: [volcengineSpeech], path: '/api/v3/tts/' },
  { name: 'chatRelay', hosts: [buildConfig.chatRelayHost], path: '/' },
] as const satisfies readonly (Route & { name: string })[];

export type StandInName = (typeof routes)[number]['name'];

export const STAND_IN_NAMES = routes.map(({ name }) => name);
export const OFFICIAL_HOSTS: readonly string[] = [...new Set(routes.flatMap(({ hosts }) => hosts))];

const serves = ({ hosts }: Route, hostname: string) =>
  hosts.some((host) => (host.startsWith('*.') ? hostname.endsWith(host.slice(1)) : hostname === host));

function keysOf(url: URL, headers: Headers): string[] {
  return [
    headers.get('Authorization')?.replace(/^Bearer /, ''),
    headers.get('X-Api-Key'),
    headers.get('X-Api-Access-Key'),
    ...url.searchParams.getAll('apiKey'),
  ].flatMap((key) => key || []);
}

/** Returns undefined for a connection that goes its ordinary way. Throws when neither way is right for its keys. */
export function standInFor(url: URL, headers: Headers): StandInName | undefined {
  const onHost = routes.filter((route) => serves(route, url.hostname));
  const keys = keysOf(url, headers);
  const standInKeys = keys.filter((key) => key.startsWith(KEY_PREFIX));
  if (onHost.length === 0 || standInKeys.length === 0) return undefined;
  if (standInKeys.length < keys.length) throw new Error('A stand-in key and a real one cannot be sent together.');
  // An unknown path is refused by a stand-in too, so that its key does not travel to the real service.
  return (onHost.find(({ path }) => url.pathname.startsWith(path)) ?? onHost[0])?.name;
}
