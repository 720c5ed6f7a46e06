// Measures how long the digest of a request with a login takes, and how long OpenSSL needs for the same digest.
#include <benchmark/benchmark.h>
#include <openssl/evp.h>

#include "common/security/Sha1.h"

static constexpr int REPETITIONS = 1000;
static constexpr uint8_t block[48] = {1, 2, 3};  // credentials (20 bytes), static key (24), request key (4)

static void computeDigest(benchmark::State& state)
{
    uint8_t digest[20];
    for (auto _ : state) {
        SHA1_CTX context;
        SHA1Init(&context);
        for (int i = 0; i < REPETITIONS; ++i)
            SHA1Update(&context, block, sizeof block);
        SHA1Final(digest, &context);
        benchmark::DoNotOptimize(digest);
    }
}
BENCHMARK(computeDigest);

static void computeDigestWithOpenssl(benchmark::State& state)
{
    uint8_t digest[20];
    EVP_MD_CTX* context = EVP_MD_CTX_new();
    for (auto _ : state) {
        EVP_DigestInit(context, EVP_sha1());
        for (int i = 0; i < REPETITIONS; ++i)
            EVP_DigestUpdate(context, block, sizeof block);
        EVP_DigestFinal(context, digest, nullptr);
        benchmark::DoNotOptimize(digest);
    }
    EVP_MD_CTX_free(context);
}
BENCHMARK(computeDigestWithOpenssl);
