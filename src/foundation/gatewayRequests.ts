/**
 * Everything that the gateway answers over https, shared by both sides; its frames stand in `gateway/wire.ts`. `*` is a name. A
 * refusal has a status of its own, and `error` says why.
 */
import type { Did, PrekeyBundle } from './records';

type Done = { answer: { ok: true } };
type Lookup = { answer: { found: true; did: Did; quor_id: string; nickname: string; avatar: string } };

export type GatewayRequests = {
  'GET /health': {
    answer: {
      /** With the second one comes 503: what the gateway is given it cannot keep. */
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
      /** Where this gateway tells visitors their own address. They know under which name they reach it. */
      stunPort?: number;
    };
  };
  /** Others that serve the same people. */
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
      /** When the password was set. 0 when the device does not know it, and another one may have set a newer one. */
      password_set_at: number;
    };
    /** Another device has set a newer password, which opens the copy under this handle. */
    refusal: { error: string; quor_id?: string };
  };
  'POST /quorid/vault/fetch': {
    body: { quor_id: string; auth_token: string };
    answer: { ok: true; encrypted_blob: string; nickname: string; password_set_at: number };
  };
  /** Where the copy lies that the newest password opens: under the handle that is named, if several are as new. */
  'GET /quorid/vault/phrase': { answer: { quor_id: string; password_set_at: number }; refusal: { error: 'none' } };
  /** Without a text for who names the latest version. */
  'GET /quorid/vault/people': { answer: { rev: number; sealed?: string }; refusal: { error: 'none' } };
  'POST /quorid/vault/people': { body: { base: number; sealed: string }; answer: { rev: number } };

  /** Bytes. */
  'GET /blobs/*': { answer: never };
  /** The file as it was uploaded. Its head says how large the next one may be, also where there is none yet. */
  'GET /backup/latest': { answer: never };
  'POST /backup/upload': { answer: { cid: string } };

  'GET /push/vapid-public-key': { answer: { publicKey: string } };
  'POST /push/subscribe': Done & { body: { did: Did; subscription: object } };
  /** Without an endpoint it silences every device of the account. */
  'POST /push/unsubscribe': Done & { body: { did: Did; endpoint?: string } };
  /** Which conversation a push is about. */
  'GET /wake/*': { answer: { sender_did: Did; is_call: boolean; call_mode: string } };
};

/** Says how many bytes a backup may have. */
export const MOST_BACKUP_BYTES_HEADER = 'X-Quor-Most-Bytes';

export type GatewayRequest = keyof GatewayRequests;
export type BodyOf<R extends GatewayRequest> = GatewayRequests[R] extends { body: infer B } ? B : Record<never, never>;
export type AnswerTo<R extends GatewayRequest> = GatewayRequests[R]['answer'];
export type RefusalOf<R extends GatewayRequest> = GatewayRequests[R] extends { refusal: infer F }
  ? F
  : { error: string };

/** As it comes in: the names are known, and whoever reads a field checks what stands there. */
type Unchecked<T> = { readonly [K in keyof T]?: unknown };
export type UncheckedBody<R extends GatewayRequest> = Unchecked<BodyOf<R>>;
export type UncheckedAnswer<R extends GatewayRequest> = Unchecked<AnswerTo<R> & RefusalOf<R>>;
