/*
 * Runs a real Apache with WebDAV for tests, on a free local port and in a temporary folder that
 * holds its configuration, password file, locks and served files. startWebdavServer writes these,
 * starts the process and returns once the port takes connections. Its stop ends the process and
 * deletes the folder.
 */
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { chmod, mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { type AddressInfo, connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** Debian's; not on the path of every user. */
export const APACHE = "/usr/sbin/apache2";

/**
 * Basic authentication splits at the first colon, so the password may contain one but the name may
 * not.
 */
export const WEBDAV_USER = { username: "Jörg", password: "pass:wörd" };

const MODULES = ["mpm_event", "authn_core", "authn_file", "authz_core", "authz_user", "auth_basic", "dav", "dav_fs"];

/**
 * OPTIONS needs no login, because a browser sends its preflight request without credentials; ETag
 * must be exposed, or scripts of another origin couldn't read it.
 */
const configuration = (folder: string, port: number) => `
ServerRoot /usr/lib/apache2
${[...MODULES, "headers"].map((name) => `LoadModule ${name}_module modules/mod_${name}.so`).join("\n")}
ServerName localhost
Listen 127.0.0.1:${port}
User www-data
Group www-data
StartServers 1
PidFile ${folder}/pid
ErrorLog ${folder}/errors
DocumentRoot ${folder}/files
DavLockDB ${folder}/locks/db
<Location />
  Dav On
  AuthType Basic
  AuthName files
  AuthUserFile ${folder}/users
  <LimitExcept OPTIONS>
    Require valid-user
  </LimitExcept>
  Header always set Access-Control-Allow-Origin *
  Header always set Access-Control-Allow-Methods "GET, HEAD, PUT, MKCOL, PROPFIND"
  Header always set Access-Control-Allow-Headers "Authorization, Content-Type, Depth, If-Match, If-None-Match"
  Header always set Access-Control-Expose-Headers ETag
</Location>
`;

/**
 * Port 0 lets the system choose; the port is then released for Apache to listen on.
 */
async function freePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  server.close();
  return port;
}

/**
 * A refused connection counts as false and not as an error, so the caller can simply ask again.
 */
const answers = (port: number) =>
  new Promise<boolean>((resolve) => {
    const socket = connect(port, "127.0.0.1", () => resolve(true)).on("error", () => resolve(false));
    socket.end();
  });

export interface WebdavServer {
  url: string;
  /** What it serves, as it lies on disk. */
  files: string;
  stop(): Promise<void>;
}

/** A real server with a folder of its own, for one user. */
export async function startWebdavServer(): Promise<WebdavServer> {
  const folder = await mkdtemp(join(tmpdir(), "webdav-"));
  // Started by root, it works as another user.
  await chmod(folder, 0o755);
  for (const name of ["files", "locks"]) {
    await mkdir(join(folder, name));
    await chmod(join(folder, name), 0o777);
  }
  const { username, password } = WEBDAV_USER;
  // The form that Apache reads for {SHA}: the SHA-1 digest in base64.
  await writeFile(join(folder, "users"), `${username}:{SHA}${createHash("sha1").update(password).digest("base64")}\n`);
  const port = await freePort();
  await writeFile(join(folder, "apache.conf"), configuration(folder, port));
  const server = spawn(APACHE, ["-f", join(folder, "apache.conf"), "-D", "FOREGROUND"], { stdio: "inherit" });
  // Listened for from the start: if the process ended before stop was called, stop would otherwise
  // wait for an exit that is already over.
  const ended = once(server, "exit");
  while (!(await answers(port))) {
    // The exit code is null while the process runs; without this check a failed start would be
    // polled forever.
    if (server.exitCode !== null) throw new Error(`${APACHE} doesn't start`);
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  return {
    url: `http://127.0.0.1:${port}/`,
    files: join(folder, "files"),
    async stop() {
      server.kill();
      // Until it has ended, the process can still write to its logs and locks in the folder.
      await ended;
      await rm(folder, { recursive: true });
    },
  };
}
