/**
 * Describes all HTTPS requests that the gateway answers. Both the app and the gateway use these types. WebSocket frames are in
 * `gateway/wire.ts`. In a path, `*` stands for a name. A refusal has its own HTTP status, and `error` gives the reason.
 */
import type { Did, PrekeyBundle } from './records';

type Done = { answer: { ok: true } };
type Lookup = { answer: { found: true; did: Did; quor_id: string; nickname: string; avatar: string } };

export type GatewayRequests = {
  'GET /health': {
    answer: {
      /** "unhealthy" comes with HTTP status 503, and means that the gateway cannot store what it receives. */
      status: 'healthy' | 'unhealthy';
      gateway_did: Did;
      node_version: string;
      federation_active: boolean;
      federation_peers: number;
      ice_configured: boolean;
    };
  };
  'GET /ice': {
    answer: {
      iceServers: { urls: readonly string[]; username?: string; credential?: string }[];
      /** The port of this gateway's STUN server, which tells devices their own public address. Its host name is that of the gateway. */
      stunPort?: number;
    };
  };
  /** The sibling gateways, which serve the same people as this gateway. */
  'GET /federation/nodes': { answer: { peer_gateways: readonly string[] } };
  'GET /api/features': { answer: { maintenance_mode: boolean; maintenance_notice: string } };

  'GET /prekeys/*': { answer: PrekeyBundle };
  'POST /prekeys/lookup': {
    body: { dids: readonly Did[] };
    answer: { results: { did: Did; found: boolean; bundle?: PrekeyBundle }[] };
  };

  'GET /quorid/*': Lookup;
  'GET /quorid/by-did/*': Lookup;
  'GET /quorid/search/*': Lookup;
  'POST /quorid/register': Done & { body: { quor_id: string; did: Did; nickname: string; avatar: string } };
  'POST /quorid/vault/put': {
    answer: { ok: true; password_set_at: number };
    body: {
      quor_id: string;
      did: Did;
      nickname: string;
      auth_token: string;
      encrypted_blob: string;
      /** When the account's password was set. 0 if the device does not know that. Another device may have set a newer password since. */
      password_set_at: number;
    };
    /**
     * The gateway refuses this copy of the recovery phrase if another device has set a newer password. `quor_id` is then the handle under
     * which the gateway stores the copy with that password.
     */
    refusal: { error: string; quor_id?: string };
  };
  'POST /quorid/vault/fetch': {
    body: { quor_id: string; auth_token: string };
    answer: { ok: true; encrypted_blob: string; nickname: string; password_set_at: number };
  };
  /**
   * Tells an app that has logged in under which handle the gateway has the copy of the recovery phrase with the newest password. If several
   * copies have that password, it answers with the handle that the request names.
   */
  'GET /quorid/vault/phrase': { answer: { quor_id: string; password_set_at: number }; refusal: { error: 'none' } };
  /**
   * The encrypted list of the account's contacts. The request names the version that the device has. `sealed` is missing if that is the
   * latest one.
   */
  'GET /quorid/vault/people': { answer: { rev: number; sealed?: string }; refusal: { error: 'none' } };
  'POST /quorid/vault/people': { body: { base: number; sealed: string }; answer: { rev: number } };

  /** Answers with the bytes of an uploaded file. */
  'GET /blobs/*': { answer: never };
  /**
   * Answers with the newest backup, as it was uploaded. An HTTP header of the response says how large the next backup may be, even if there
   * is none yet.
   */
  'GET /backup/latest': { answer: never };
  'POST /backup/upload': { answer: { cid: string } };

  'GET /push/vapid-public-key': { answer: { publicKey: string } };
  'POST /push/subscribe': Done & { body: { did: Did; subscription: object } };
  /** Ends push notifications for `endpoint`, or for all devices of the account if it is missing. */
  'POST /push/unsubscribe': Done & { body: { did: Did; endpoint?: string } };
  /** Answers with the conversation or call that a push notification is about. */
  'GET /wake/*': { answer: { sender_did: Did; is_call: boolean; call_mode: string } };
};

/** The response header with the largest size that a backup may have, in bytes. */
export const MAX_BACKUP_BYTES_HEADER = 'X-Quor-Most-Bytes';

export type GatewayRequest = keyof GatewayRequests;
export type BodyOf<R extends GatewayRequest> = GatewayRequests[R] extends { body: infer B } ? B : Record<never, never>;
export type AnswerTo<R extends GatewayRequest> = GatewayRequests[R]['answer'];
export type RefusalOf<R extends GatewayRequest> = GatewayRequests[R] extends { refusal: infer F }
  ? F
  : { error: string };

/** The fields of a request to the gateway, or of its answer. Their values come from outside, and were not checked yet. */
type Unchecked<T> = { readonly [K in keyof T]?: unknown };
export type UncheckedBody<R extends GatewayRequest> = Unchecked<BodyOf<R>>;
export type UncheckedAnswer<R extends GatewayRequest> = Unchecked<AnswerTo<R> & RefusalOf<R>>;
