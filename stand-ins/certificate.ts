// A self-signed certificate, made at start, with which a stand-in speaks TLS on the loopback address.
import { createHash, generateKeyPairSync, randomBytes, sign, X509Certificate } from 'node:crypto';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';

/** `cert` and `key` are PEM, named as Node's TLS options name them. */
export interface Certificate {
  readonly cert: string;
  readonly key: string;
  /** The SHA-256 of the public key (SPKI), in Base64. */
  readonly pin: string;
}

const DAY_MS = 86_400_000;

const objectIds = {
  commonName: '550403',
  subjectAltName: '551d11',
  ecdsaWithSha256: '2a8648ce3d040302',
};

/** One DER value: its tag, its length, its content. */
function der(tag: number, ...parts: Buffer[]): Buffer {
  const content = Buffer.concat(parts);
  const size = content.length;
  const length = size < 0x80 ? [size] : size < 0x100 ? [0x81, size] : [0x82, size >> 8, size & 0xff];
  return Buffer.concat([Buffer.of(tag, ...length), content]);
}

const integer = (...bytes: number[]) => der(0x02, Buffer.from(bytes));
const bitString = (bytes: Buffer) => der(0x03, Buffer.of(0), bytes);
const octetString = (bytes: Buffer) => der(0x04, bytes);
const objectId = (hex: string) => der(0x06, Buffer.from(hex, 'hex'));
const utf8String = (text: string) => der(0x0c, Buffer.from(text));
const utcTime = (ms: number) => der(0x17, Buffer.from(new Date(ms).toISOString().replace(/^\d\d|[-:T]|\.\d+/g, '')));
const sequence = (...parts: Buffer[]) => der(0x30, ...parts);
const set = (part: Buffer) => der(0x31, part);
const tagged = (number: number, part: Buffer) => der(0xa0 + number, part);
const dnsName = (host: string) => der(0x82, Buffer.from(host));
const ipAddress = (...bytes: number[]) => der(0x87, Buffer.from(bytes));

/** Valid for "localhost", 127.0.0.1 and `extraHosts`, for a dial of a provider's own name that is led to a stand-in. */
export function createCertificate(extraHosts: readonly string[] = []): Certificate {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const publicKeyInfo = publicKey.export({ type: 'spki', format: 'der' });
  const serial = randomBytes(8);
  // A trust store finds a certificate by its name, so two that share one would hide each other.
  const commonName = utf8String(`Tingfan stand-in ${serial.toString('hex')}`);
  const subject = sequence(set(sequence(objectId(objectIds.commonName), commonName)));
  const hosts = sequence(...['localhost', ...extraHosts].map(dnsName), ipAddress(127, 0, 0, 1));
  const algorithm = sequence(objectId(objectIds.ecdsaWithSha256));
  const body = sequence(
    tagged(0, integer(2)), // version 3
    integer(1, ...serial),
    algorithm,
    subject, // as its own issuer
    sequence(utcTime(Date.now() - DAY_MS), utcTime(Date.now() + 30 * DAY_MS)),
    subject,
    publicKeyInfo,
    tagged(3, sequence(sequence(objectId(objectIds.subjectAltName), octetString(hosts)))),
  );
  return {
    cert: new X509Certificate(sequence(body, algorithm, bitString(sign('sha256', body, privateKey)))).toString(),
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    pin: createHash('sha256').update(publicKeyInfo).digest('base64'),
  };
}

/** For this process. Another one needs `cert` in the file that `NODE_EXTRA_CA_CERTS` names before it starts. */
export function trustCertificate({ cert }: Certificate): void {
  setDefaultCACertificates([...getCACertificates('default'), cert]);
}
