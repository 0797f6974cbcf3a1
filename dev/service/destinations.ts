/** Stands in for the service's list of the streamer's platforms and their stream keys. */
import type { DestinationKey, DestinationRecord } from '#shared/streaming/destination.ts';
import type { RoutedRequest } from './request.ts';

export interface Destinations {
  destinations: (DestinationRecord & { readonly key?: DestinationKey })[];
}

export const newDestinations = (): Destinations => ({ destinations: [] });

export function listDestinations({ destinations }: Destinations): Response {
  return Response.json({ destinations: destinations.map(({ key: _secret, ...record }) => record) });
}

export function destinationKey({ destinations }: Destinations, { parts }: RoutedRequest): Response {
  const key = destinations.find((destination) => String(destination.id) === parts.id)?.key;
  return key ? Response.json(key) : Response.json({ error: 'no_key' }, { status: 404 });
}
